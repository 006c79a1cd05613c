#pragma once

#include "windef.h"

#include <string>

// Documents, converted by the office program of this machine: "soffice" in the user's PATH.

enum class OfficeFormat { pdf, ppt };

enum class OfficeAnswer {
    done,
    notInstalled, // or users have no namespaces of their own here: nothing would keep it from other files
    notOpened,    // the document isn't there, can't be read, or isn't one
    notWritten,
    tookTooLong, // two minutes
};

bool IsOfficeInstalled();

// Waits for the program. It works with a copy of the document, so nothing appears beside that.
// The output is a new file in a folder that there is.
OfficeAnswer ConvertDocument(LPCWSTR document, LPCWSTR output, OfficeFormat format);
// Ends conversions that are under way: waiting threads get an answer, and no files are left.
void EndConversions();

// What a running office program shows its user.

struct OfficeSlide {
    std::u16string presentation;
    std::u16string title;
    int index = 0; // from 1; behind the last one at the end of a show
    bool isShow = false;
};
struct OfficePage {
    std::u16string document;
    int number = 0; // where the selection ends
};

class RunningOffice {
public:
    virtual ~RunningOffice() = default;
    virtual bool FindSlide(OfficeSlide& slide) = 0;
    virtual bool FindPage(OfficePage& page) = 0;
};
// Null: none that can be asked. This machine's answers no such questions; tests put one in its place.
RunningOffice* FindRunningOffice();
void SetRunningOfficeForTest(RunningOffice* office);

// A new folder for a converted document, in the temporary one and for the user alone. Its name is
// the prefix, a number and ".tmp". Empty when there is none.
std::u16string MakeDocumentFolder(std::u16string_view prefix);
