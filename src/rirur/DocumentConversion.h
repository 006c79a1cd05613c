#pragma once

#include <string>

// Documents for meetings: the office program of this machine makes PDF of them.

// What comes of it, and what scripts are told.
#define DOCUMENT_RESULTS(X)                                                                                            \
    X(NoError, 0)                                                                                                      \
    X(NoConversionPossible, 1) /* of files of this kind */                                                             \
    X(AnotherConversionInProgress, 2)                                                                                  \
    X(CanNotCreateDstFile, 3)                                                                                          \
    X(PowerPointNotInstalled, 4)                                                                                       \
    X(WordNotInstalled, 5)                                                                                             \
    X(ExcelNotInstalled, 6)                                                                                            \
    X(HostApplicationBusy, 7)                                                                                          \
    X(HostAppVersionNotSupported, 8)                                                                                   \
    X(HostObjectCreationFailed, 9)                                                                                     \
    X(OsNotSupported, 10)                                                                                              \
    X(CouldNotOpenSrcFile, 11)                                                                                         \
    X(SaveFileFailed, 12)                                                                                              \
    X(TempFileCreationFailed, 13)                                                                                      \
    X(UnknownError, 14)

enum DocConversionResult : int {
#define DOCUMENT_CODE(NAME, NUMBER) kDocConversion##NAME = NUMBER,
    DOCUMENT_RESULTS(DOCUMENT_CODE)
#undef DOCUMENT_CODE
};
const char* DocConversionResultName(int code);

// Whether there is a program that reads files of this name.
int CheckDocumentConversion(std::u16string_view name);

// Waits for the program, for up to two minutes. The new file lies in a folder of its own, and
// goes with the program at the latest.
int ConvertToPdf(const std::u16string& document, const std::u16string& newName, std::u16string& converted);

// For a document that the user has just chosen: the path becomes that of the new file.
bool ConvertDocumentToPdf(std::u16string& path);

// ---- Files that were made here, by this and by others
void NoteConvertedFile(const std::u16string& path);
bool DeleteConvertedUploadFile(const std::u16string& path); // with its folder; false for any other file
void DeleteConvertedUploadFiles();                          // all that are left, and those under way
