#pragma once

#include "scriptapi/PlayerObjects.h"

class ByteArrayObject;
class StageObject;

class StageCaptureClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    bool _isEnabled();
    StageObject* _stage();
    void _render();
    // What was rendered last, as _save takes it, and its width; 0 when there is nothing.
    int32_t _read(int32_t left, int32_t top, int32_t width, int32_t height, ByteArrayObject* pixels);
    uint32_t _checksum(ByteArrayObject* pixels);
    // Of four bytes each, opaque. Answers the path; empty when it can't be written.
    String* _save(ByteArrayObject* pixels, int32_t width, int32_t height, String* name);
};
