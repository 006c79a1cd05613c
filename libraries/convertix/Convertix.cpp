#include "libraries/convertix/Convertix.h"

#include "OfficeAutomation.h"
#include "libraries/convertix/PresentationCheck.h"
#include "platform/kernel/Paths.h"

#include "windows.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <string_view>

namespace convertix {

namespace {

constexpr char16_t kPrefix[] = u"PPT";

// One conversion at a time on the whole computer.
class Turn {
public:
    Turn()
        : m_mutex(CreateMutexA(nullptr, FALSE, "{CC8B51F8-4046-4853-BEAE-A64583194B68}"))
        , m_isOurs(m_mutex && WaitForSingleObject(m_mutex, 0) != WAIT_TIMEOUT)
    {
    }
    ~Turn()
    {
        if (m_isOurs)
            ReleaseMutex(m_mutex);
        CloseHandle(m_mutex);
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

    bool IsOurs() const { return m_isOurs; }

private:
    const HANDLE m_mutex;
    const bool m_isOurs;
};

std::u16string_view NameOf(std::u16string_view path)
{
    return path.substr(path.find_last_of(u"\\/") + 1);
}

std::u16string_view FolderOf(std::u16string_view path)
{
    return path.substr(0, std::min(path.find_last_of(u"\\/"), path.size()));
}

bool Exists(const std::u16string& path)
{
    return GetFileAttributesW(path.c_str()) != INVALID_FILE_ATTRIBUTES;
}

int Convert(const char16_t* source, const std::u16string& output)
{
    if (const int refused = CheckPresentation(NativePath(source)))
        return refused;
    if (Exists(output))
        return kDstFileExists;
    const Turn turn;
    if (!turn.IsOurs())
        return kAnotherConversionInProgress;
    switch (ConvertDocument(source, output.c_str(), OfficeFormat::ppt)) {
    case OfficeAnswer::done:
        return kDone;
    case OfficeAnswer::notInstalled:
        return kPowerPointNotInstalled;
    case OfficeAnswer::notOpened:
        return kUnableToOpenPresentation;
    case OfficeAnswer::notWritten:
        return kSaveAsFailed;
    case OfficeAnswer::tookTooLong:
        break;
    }
    return kFailed;
}

} // namespace

const char* ResultName(int code)
{
    switch (code) {
#define CONVERTIX_NAME(NAME, NUMBER)                                                                                   \
    case NUMBER:                                                                                                       \
        return "kConversionResult_" #NAME;
        CONVERTIX_RESULTS(CONVERTIX_NAME)
#undef CONVERTIX_NAME
    default:
        return "";
    }
}

int IsPPTXtoPPTSupported()
{
    return IsOfficeInstalled() ? kDone : kPowerPointNotInstalled;
}

int ConvertPPTXtoPPT(const char16_t* source, char16_t* output, int* length)
{
    if (!IsOfficeInstalled())
        return kPowerPointNotInstalled;
    if (output && *output)
        return Convert(source, output);
    const std::u16string folder = MakeDocumentFolder(kPrefix);
    if (folder.empty())
        return kTempFileCreationFailed;
    const std::u16string_view name = NameOf(source);
    const std::u16string path
        = folder + u'\\' + std::u16string(name.substr(0, std::min(name.rfind(u'.'), name.size()))) + u".ppt";
    int result = kOutBufferTooSmall;
    if (output && *length > int(path.size())) {
        result = Convert(source, path);
        path.copy(output, path.size());
        output[path.size()] = 0;
    } else {
        *length = int(path.size()) + 10;
    }
    if (result != kDone) {
        DeleteFileW(path.c_str());
        RemoveDirectoryW(folder.c_str());
    }
    return result;
}

int DeleteOutputFile(const char16_t* path)
{
    enum { kDeleted, kFolderStays, kFileStays, kNoFile };
    if (!Exists(path))
        return kNoFile;
    if (!DeleteFileW(path))
        return kFileStays;
    const std::u16string folder(FolderOf(path));
    const std::u16string_view name = NameOf(folder);
    const bool isOwn = name.starts_with(kPrefix) && name.ends_with(u".tmp");
    return isOwn && !RemoveDirectoryW(folder.c_str()) ? kFolderStays : kDeleted;
}

} // namespace convertix

ProgramLibrary ConvertixLibrary()
{
    static const ProgramLibrary::Export s_exports[] = {
        { "IsPPTXtoPPTSupported", reinterpret_cast<void (*)()>(convertix::IsPPTXtoPPTSupported) },
        { "ConvertPPTXtoPPT", reinterpret_cast<void (*)()>(convertix::ConvertPPTXtoPPT) },
        { "DeleteOutputFile", reinterpret_cast<void (*)()>(convertix::DeleteOutputFile) },
    };
    return { "convertix", s_exports, std::size(s_exports) };
}
