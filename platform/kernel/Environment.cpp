#include "platform/kernel/Folders.h"
#include "platform/kernel/Paths.h"
#include "platform/kernel/Text.h"
#include "winbase.h"

#include <cstdlib>

namespace {

// What a variable of the Windows environment stands for; false when there is none.
bool FindVariable(const std::string& name, std::string& value)
{
    const struct {
        const char* name;
        std::string (*folder)();
    } folders[] = {
        { "HOMEDRIVE", [] { return std::string(); } },
        { "HOMEPATH", HomeFolder },
        { "TEMP", TempFolder },
        { "APPDATA", DataFolder },
    };
    for (const auto& known : folders) {
        if (EqualIgnoringCase(name, known.name)) {
            value = ToUtf8(FromNativePath(known.folder()));
            return true;
        }
    }
    const char* found = name.empty() ? nullptr : getenv(name.c_str());
    value = found ? found : "";
    return found != nullptr;
}

// A name between '%' that means nothing stays as it is.
std::string Expand(std::string_view text)
{
    std::string expanded;
    while (!text.empty()) {
        const size_t start = text.find('%');
        const size_t end = start == text.npos ? start : text.find('%', start + 1);
        if (end == text.npos)
            break;
        expanded += text.substr(0, start);
        std::string value;
        if (FindVariable(std::string(text.substr(start + 1, end - start - 1)), value)) {
            expanded += value;
            text.remove_prefix(end + 1);
        } else {
            expanded += text.substr(start, end - start);
            text.remove_prefix(end); // its '%' may begin the next name
        }
    }
    return expanded += text;
}

// This call counts the terminating 0 also when the text fits.
template <class Char> DWORD CopyExpanded(const std::basic_string<Char>& text, Char* buffer, DWORD size)
{
    CopyOut(text, buffer, size);
    return DWORD(text.size() + 1);
}

} // namespace

DWORD WINAPI ExpandEnvironmentStringsW(LPCWSTR text, LPWSTR buffer, DWORD size)
{
    return CopyExpanded(ToUtf16(Expand(ToUtf8(View(text)))), buffer, size);
}

DWORD WINAPI ExpandEnvironmentStringsA(LPCSTR text, LPSTR buffer, DWORD size)
{
    return CopyExpanded(Expand(text), buffer, size);
}
