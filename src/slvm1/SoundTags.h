#pragma once

#include <cstdint>

class CorePlayer;
class ScriptObject;

// What MP3 files say about themselves, as members of an "id3" object.

void AddId3v1(ScriptObject* out, const uint8_t* tag); // its 128 bytes
// False when the data doesn't begin with a whole tag of version 3 or 4.
bool AddId3v2(CorePlayer& player, ScriptObject* out, const uint8_t* data, int length);
