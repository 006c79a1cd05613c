#include "rirur/DocumentConversion.h"

#include "OfficeAutomation.h"

#include "windows.h"

#include <algorithm>
#include <mutex>
#include <string_view>
#include <vector>

namespace {

constexpr struct {
    std::u16string_view type;
    int whenMissing; // the program that reads it
} kTypes[] = {
    { u".doc", kDocConversionWordNotInstalled },
    { u".docx", kDocConversionWordNotInstalled },
    { u".rtf", kDocConversionWordNotInstalled },
    { u".txt", kDocConversionWordNotInstalled },
    { u".ppt", kDocConversionPowerPointNotInstalled },
    { u".pptx", kDocConversionPowerPointNotInstalled },
    { u".xls", kDocConversionExcelNotInstalled },
    { u".xlsx", kDocConversionExcelNotInstalled },
};

std::u16string_view NameOf(std::u16string_view path)
{
    return path.substr(path.find_last_of(u"\\/") + 1);
}

std::u16string FolderOf(std::u16string_view path)
{
    return std::u16string(path.substr(0, std::min(path.find_last_of(u"\\/"), path.size())));
}

std::u16string LowerTypeOf(std::u16string_view path)
{
    const std::u16string_view name = NameOf(path);
    std::u16string type(name.substr(std::min(name.rfind(u'.'), name.size())));
    CharLowerBuffW(type.data(), DWORD(type.size()));
    return type;
}

// Several threads convert: those of uploads and of dialogs.
struct ConvertedFiles {
    std::mutex lock;
    std::vector<std::u16string> paths;
};

ConvertedFiles& Converted()
{
    static ConvertedFiles* files = new ConvertedFiles;
    return *files;
}

void DeleteWithFolder(const std::u16string& path)
{
    DeleteFileW(path.c_str());
    RemoveDirectoryW(FolderOf(path).c_str());
}

} // namespace

const char* DocConversionResultName(int code)
{
    switch (code) {
#define DOCUMENT_NAME(NAME, NUMBER)                                                                                    \
    case NUMBER:                                                                                                       \
        return "kDocConversion" #NAME;
        DOCUMENT_RESULTS(DOCUMENT_NAME)
#undef DOCUMENT_NAME
    default:
        return "UndefinedError";
    }
}

int CheckDocumentConversion(std::u16string_view name)
{
    const std::u16string type = LowerTypeOf(name);
    const auto* const known
        = std::ranges::find(kTypes, std::u16string_view(type), [](const auto& each) { return each.type; });
    if (known == std::end(kTypes))
        return kDocConversionNoConversionPossible;
    return IsOfficeInstalled() ? int(kDocConversionNoError) : known->whenMissing;
}

int ConvertToPdf(const std::u16string& document, const std::u16string& newName, std::u16string& converted)
{
    const int refusal = CheckDocumentConversion(document);
    if (refusal != kDocConversionNoError)
        return refusal;
    const std::u16string folder = MakeDocumentFolder(u"Doc");
    if (folder.empty())
        return kDocConversionTempFileCreationFailed;
    converted = folder + u'\\' + newName;
    NoteConvertedFile(converted); // the program may end meanwhile
    const OfficeAnswer answer = ConvertDocument(document.c_str(), converted.c_str(), OfficeFormat::pdf);
    if (answer == OfficeAnswer::done)
        return kDocConversionNoError;
    DeleteConvertedUploadFile(converted);
    return answer == OfficeAnswer::notOpened   ? kDocConversionCouldNotOpenSrcFile
        : answer == OfficeAnswer::notWritten   ? kDocConversionSaveFileFailed
        : answer == OfficeAnswer::notInstalled ? kDocConversionHostObjectCreationFailed
                                               : kDocConversionUnknownError;
}

bool ConvertDocumentToPdf(std::u16string& path)
{
    std::u16string converted;
    if (ConvertToPdf(path, std::u16string(NameOf(path)) + u".pdf", converted) != kDocConversionNoError)
        return false;
    path = std::move(converted);
    return true;
}

// ---- What was made

void NoteConvertedFile(const std::u16string& path)
{
    const std::lock_guard hold(Converted().lock);
    Converted().paths.push_back(path);
}

bool DeleteConvertedUploadFile(const std::u16string& path)
{
    {
        const std::lock_guard hold(Converted().lock);
        if (std::erase(Converted().paths, path) == 0)
            return false;
    }
    DeleteWithFolder(path);
    return true;
}

void DeleteConvertedUploadFiles()
{
    EndConversions();
    const std::lock_guard hold(Converted().lock);
    for (const std::u16string& path : Converted().paths)
        DeleteWithFolder(path);
    Converted().paths.clear();
}
