#pragma once

#include "windef.h"

// Libraries that the program carries in itself and writes into its own folder, where the
// system finds them.

enum EmbeddedLibrary : int {
    kCaptionHookLibrary = 617,
    kConvertorLibrary = 618,
    kGlobalHookLibrary = 624,
    kAacEncoderLibrary = 625,
};

// True when every byte was written.
bool ExtractResourceLibrary(HMODULE module, int id, const char* fileName);
// Whether the file is still what was written: somebody could have replaced it.
bool VerifyResourceLibrary(HMODULE module, int id, const char* fileName);

bool ExtractHookLibrary(HMODULE module);
bool ExtractConvertorLibrary(HMODULE module);
