#pragma once

#include "platform/kernel/Resources.h"

// The library "convertix": makes presentations of today into those that every meeting can show.
// It asks the office program of this machine. Paths are UTF-16; each call answers a code.

// Its codes, and what scripts are told of them.
#define CONVERTIX_RESULTS(X)                                                                                           \
    X(AnotherConversionInProgress, 1000) /* on this computer */                                                        \
    X(DstFileExists, 1001)                                                                                             \
    X(PowerPointModalDialogOpen, 1002)                                                                                 \
    X(OutBufferTooSmall, 1003)                                                                                         \
    X(PowerPointNotInstalled, 2000)                                                                                    \
    X(SaveAsFailed, 2001)                                                                                              \
    X(Failed, 2002)                                                                                                    \
    X(TempFileCreationFailed, 2003)                                                                                    \
    X(WeakPasswordProtected, 2004) /* whoever changes it must know one */                                              \
    X(OsNotSupported, 2005)                                                                                            \
    X(UnableToOpenPresentation, 2006)                                                                                  \
    X(InvalidFile, 3000)                                                                                               \
    X(PasswordProtected, 3001) /* whoever reads it must know one */

namespace convertix {

enum Result : int {
    kDone = 0,
#define CONVERTIX_CODE(NAME, NUMBER) k##NAME = NUMBER,
    CONVERTIX_RESULTS(CONVERTIX_CODE)
#undef CONVERTIX_CODE
};
const char* ResultName(int code); // "kConversionResult_..."; empty for other codes

int IsPPTXtoPPTSupported();
// With an empty output the library chooses a place in the temporary folder. length: the room for
// its path; with kOutBufferTooSmall the room that it needs.
int ConvertPPTXtoPPT(const char16_t* source, char16_t* output, int* length);
// With the folder, when the library made it. 1: the folder is still there, 2: the file, 3: there was none.
int DeleteOutputFile(const char16_t* path);

} // namespace convertix

ProgramLibrary ConvertixLibrary();
