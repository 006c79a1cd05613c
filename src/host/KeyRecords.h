#pragma once

#include "display/KeyEventRecord.h"

// The player's record of a Windows virtual key, or with fromKeyMessage off of a typed
// character.
KeyEventRecord BuildKeyEventRecord(int key, bool fromKeyMessage);
KeyEventRecord SpecialKeyRecord(int code); // an edit command, as a key
