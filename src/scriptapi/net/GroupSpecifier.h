#pragma once

#include "scriptapi/PlayerObjects.h"

class ByteArrayObject;

// What the script of GroupSpecifier can't do itself.
class GroupspecClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    String* calcSHA256Digest(ByteArrayObject* data);
    String* GetCryptoRandomString(uint32_t length);
};
