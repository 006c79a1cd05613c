#pragma once

#include "windef.h"

#include <string>

// Documents, converted by the office program of this machine: "soffice" in the user's PATH.

enum class OfficeFormat { pdf, ppt };

enum class OfficeAnswer {
    done,
    notInstalled,
    notOpened, // the document isn't there, can't be read, or isn't one
    notWritten,
    tookTooLong, // two minutes
};

bool IsOfficeInstalled();

// Waits for the program. It works with a copy of the document, so nothing appears beside that.
// The output is a new file in a folder that there is.
OfficeAnswer ConvertDocument(LPCWSTR document, LPCWSTR output, OfficeFormat format);
// Of those under way: whoever waits is answered, and nothing is left of them.
void EndConversions();

// A new folder for a converted document, in the temporary one and for the user alone. Its name is
// the prefix, a number and ".tmp". Empty when there is none.
std::u16string MakeDocumentFolder(std::u16string_view prefix);
