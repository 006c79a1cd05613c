#pragma once

#include "scriptapi/PlayerObjects.h"

class ByteArrayObject;
class StageObject;

class StageCaptureClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    bool _isEnabled();
    StageObject* _stage();
    uint32_t _checksum(ByteArrayObject* pixels);
    // Of four bytes each, opaque. Answers the path; empty when it can't be written.
    String* _save(ByteArrayObject* pixels, int32_t width, int32_t height, String* name);
};
