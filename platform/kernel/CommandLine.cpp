#include "platform/kernel/CommandLine.h"

#include "platform/kernel/Paths.h"
#include "platform/kernel/SmallFile.h"
#include "platform/kernel/Text.h"
#include "shellapi.h"
#include "winbase.h"

#include <algorithm>

namespace {

bool IsBlank(char16_t unit)
{
    return unit == u' ' || unit == u'\t';
}

// The program's name has rules of its own: backslashes mean themselves, and its
// quotes cannot be escaped.
std::u16string TakeProgram(std::u16string_view& line)
{
    const bool quoted = !line.empty() && line[0] == u'"';
    if (quoted)
        line.remove_prefix(1);
    const auto end = std::find_if(
        line.begin(), line.end(), [quoted](char16_t unit) { return quoted ? unit == u'"' : IsBlank(unit); });
    std::u16string program(line.begin(), end);
    line.remove_prefix(std::min(line.size(), program.size() + 1));
    return program;
}

std::u16string TakeArgument(std::u16string_view& line)
{
    std::u16string argument;
    bool quoted = false;
    size_t i = 0;
    while (i < line.size() && (quoted || !IsBlank(line[i]))) {
        size_t backslashes = 0;
        while (i < line.size() && line[i] == u'\\') {
            backslashes++;
            i++;
        }
        const bool beforeQuote = i < line.size() && line[i] == u'"';
        argument.append(beforeQuote ? backslashes / 2 : backslashes, u'\\');
        if (!beforeQuote) {
            if (backslashes == 0)
                argument += line[i++];
            continue;
        }
        if (backslashes % 2 == 1) {
            argument += u'"';
        } else if (quoted && i + 1 < line.size() && line[i + 1] == u'"') {
            argument += u'"'; // two of them inside quotes are one
            i++;
        } else {
            quoted = !quoted;
        }
        i++;
    }
    line.remove_prefix(i);
    return argument;
}

void SkipBlanks(std::u16string_view& line)
{
    while (!line.empty() && IsBlank(line[0]))
        line.remove_prefix(1);
}

// The program by its full path, then the arguments as they came.
std::u16string OwnCommandLine()
{
    std::u16string line = QuoteArgument(FromNativePath(ProgramPath()));
    const std::string arguments = ReadSmallFile("/proc/self/cmdline").value_or("");
    for (size_t start = arguments.find('\0') + 1; start > 0 && start < arguments.size();) {
        const size_t end = std::min(arguments.find('\0', start), arguments.size());
        (line += u' ') += QuoteArgument(FromNativeText(std::string_view(arguments).substr(start, end - start)));
        start = end + 1;
    }
    return line;
}

} // namespace

std::vector<std::u16string> SplitCommandLine(std::u16string_view line)
{
    std::vector<std::u16string> arguments { TakeProgram(line) };
    for (SkipBlanks(line); !line.empty(); SkipBlanks(line))
        arguments.push_back(TakeArgument(line));
    return arguments;
}

std::u16string QuoteArgument(std::u16string_view argument)
{
    std::u16string quoted = u"\"";
    size_t backslashes = 0;
    for (const char16_t unit : argument) {
        if (unit == u'"')
            quoted.append(backslashes + 1, u'\\');
        backslashes = unit == u'\\' ? backslashes + 1 : 0;
        quoted += unit;
    }
    quoted.append(backslashes, u'\\');
    return quoted += u'"';
}

LPWSTR WINAPI GetCommandLineW()
{
    static std::u16string* line = new std::u16string(OwnCommandLine());
    return line->data();
}

// One block holds the pointers and the texts; LocalFree() frees it.
LPWSTR* WINAPI CommandLineToArgvW(LPCWSTR line, int* count)
{
    const std::vector<std::u16string> arguments = SplitCommandLine(View(*line ? line : GetCommandLineW()));
    size_t units = 0;
    for (const std::u16string& argument : arguments)
        units += argument.size() + 1;
    const size_t pointers = (arguments.size() + 1) * sizeof(LPWSTR);
    LPWSTR* result = static_cast<LPWSTR*>(GlobalAlloc(GMEM_FIXED, pointers + units * sizeof(WCHAR)));
    if (!result)
        return nullptr;
    LPWSTR text = reinterpret_cast<LPWSTR>(result + arguments.size() + 1);
    for (size_t i = 0; i < arguments.size(); i++) {
        result[i] = text;
        text = std::copy_n(arguments[i].c_str(), arguments[i].size() + 1, text);
    }
    result[arguments.size()] = nullptr;
    *count = int(arguments.size());
    return result;
}
