#pragma once

#include "platform/kernel/Resources.h"

class PlatformFileSystem;

inline constexpr WORD kTypeLibraryIndex = 2; // among the program's resources
inline constexpr TypeLibraryResource kProgramTypeLibrary
    = { { 0x57a0e746, 0x3863, 0x4d20, { 0xa8, 0x11, 0x95, 0x0c, 0x84, 0xf1, 0xdb, 0x9b } },
          { 0x57a0e747, 0x3863, 0x4d20, { 0xa8, 0x11, 0x95, 0x0c, 0x84, 0xf1, 0xdb, 0x9b } }, 1, 0 };

// Registers the library from which other programs learn how to talk to this one. One of the
// same version or a later one stays; false when the registry can't be read or written.
bool RegisterTypeLibIfNewer(PlatformFileSystem& files, const TypeLibraryResource& library = kProgramTypeLibrary);
// Takes away what leads to this program; true when nothing does.
bool UnregisterTypeLibIfOurs(PlatformFileSystem& files, const TypeLibraryResource& library = kProgramTypeLibrary);
