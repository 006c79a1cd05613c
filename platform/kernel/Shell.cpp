/*
 * Opens addresses and starts programs for the ShellExecute calls. Execute() decides by the target:
 * one with a scheme goes to the command registered for that scheme, anything else must be an
 * executable file. Both ways end in Start() with arguments already split. The other variants pass
 * their arguments on to ShellExecuteW(), which turns the outcome into the number that callers
 * compare with 32.
 */
#include "shellapi.h"

#include "platform/kernel/CommandLine.h"
#include "platform/kernel/Paths.h"
#include "platform/kernel/Processes.h"
#include "platform/kernel/Text.h"
#include "winbase.h"
#include "winreg.h"

#include <algorithm>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// Results of ShellExecute; those up to 32 are errors.
constexpr int kStarted = 42;
constexpr int kNothingOpensIt = 31;

// The scheme of an address. A single letter is a drive.
std::u16string_view SchemeOf(std::u16string_view target)
{
    const size_t colon = target.find(u':');
    if (colon == target.npos || colon < 2)
        return {};
    for (const char16_t unit : target.substr(0, colon)) {
        // Setting bit 32 turns an ASCII capital into its small letter, so one range covers both.
        const bool isAllowed = ((unit | 32) >= u'a' && (unit | 32) <= u'z') || (unit >= u'0' && unit <= u'9')
            || unit == u'+' || unit == u'-' || unit == u'.';
        if (!isAllowed)
            return {};
    }
    return target.substr(0, colon);
}

std::u16string RegisteredCommand(std::u16string_view scheme)
{
    const std::u16string key = std::u16string(scheme) + u"\\shell\\open\\command";
    WCHAR command[2048] = {};
    // The size is in bytes and leaves out the last unit, which stays 0 and ends the text in any
    // case. A command that doesn't fit counts as none.
    DWORD size = sizeof command - sizeof(WCHAR);
    const LSTATUS error = RegGetValueW(HKEY_CLASSES_ROOT, key.c_str(), nullptr, RRF_RT_REG_SZ, nullptr, command, &size);
    return error ? std::u16string() : std::u16string(command);
}

// The arguments must hold at least the program, because the first one is replaced by the path that
// was found.
bool Start(const std::u16string& program, const std::vector<std::u16string>& arguments, LPCWSTR folder)
{
    const std::string file = FindCommand(program);
    const std::string workingFolder = folder && *folder ? NativePath(folder) : "";
    std::vector<std::string> texts;
    for (const std::u16string& argument : arguments)
        texts.push_back(ToUtf8(argument));
    texts[0] = file;
    StartedProcess started;
    if (file.empty() || !StartProgram(file, texts, workingFolder, nullptr, started))
        return false;
    // Nobody waits for the program; it runs on without the handle.
    CloseHandle(started.handle);
    return true;
}

// The address takes its place in the arguments after they were split, so nothing
// in it can add another one.
int OpenAddress(std::u16string_view address, LPCWSTR folder)
{
    const std::u16string command = RegisteredCommand(SchemeOf(address));
    if (command.empty())
        return kNothingOpensIt;
    std::vector<std::u16string> arguments = SplitCommandLine(command);
    bool isUsed = false;
    for (std::u16string& argument : arguments) {
        // After a replacement the search goes on behind the address, so a %1 inside the address
        // stays as it is and the loop comes to an end. Other percent signs are left alone.
        for (size_t at = 0; (at = argument.find(u'%', at)) != argument.npos;) {
            if (argument.compare(at, 2, u"%1") != 0 && argument.compare(at, 2, u"%l") != 0) {
                at++;
                continue;
            }
            argument.replace(at, 2, address);
            at += address.size();
            isUsed = true;
        }
    }
    // A command without a place for the address gets it as its last argument.
    if (!isUsed)
        arguments.emplace_back(address);
    return Start(arguments[0], arguments, folder) ? kStarted : int(GetLastError());
}

bool IsProgramFile(const std::string& path)
{
    // Folders usually pass the X_OK test too, so the kind of file is checked first.
    struct stat status;
    return !path.empty() && stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode)
        && access(path.c_str(), X_OK) == 0;
}

int Execute(LPCWSTR verb, LPCWSTR file, LPCWSTR parameters, LPCWSTR folder)
{
    const std::u16string_view target = View(file);
    // No verb, an empty one and "open" in any case mean the same; other verbs are refused.
    if (verb && *verb && FoldCase(View(verb)) != u"OPEN")
        return kNothingOpensIt;
    if (!SchemeOf(target).empty())
        return OpenAddress(target, folder);
    if (!IsProgramFile(NativePath(target)))
        return kNothingOpensIt;
    const std::u16string program = FullPath(target);
    // The quotes keep a path with spaces in one piece when the line is split again.
    const std::u16string line = QuoteArgument(program) + u" " + std::u16string(View(parameters));
    return Start(program, SplitCommandLine(line), folder) ? kStarted : int(GetLastError());
}

} // namespace

HINSTANCE WINAPI ShellExecuteW(HWND, LPCWSTR verb, LPCWSTR file, LPCWSTR parameters, LPCWSTR folder, int)
{
    const int result = Execute(verb, file, parameters, folder);
    // Error codes can be larger than 32 and would look like success: 193 is returned as 32.
    return reinterpret_cast<HINSTANCE>(INT_PTR(result == kStarted ? result : std::min(result, 32)));
}

HINSTANCE WINAPI ShellExecuteA(HWND owner, LPCSTR verb, LPCSTR file, LPCSTR parameters, LPCSTR folder, int showCommand)
{
    // Null becomes an empty text, which Execute() treats like a missing verb. The converted
    // strings live until the call has returned.
    const auto wide = [](LPCSTR text) { return ToUtf16(text ? text : ""); };
    return ShellExecuteW(
        owner, wide(verb).c_str(), wide(file).c_str(), wide(parameters).c_str(), wide(folder).c_str(), showCommand);
}

BOOL WINAPI ShellExecuteExW(SHELLEXECUTEINFOW* information)
{
    information->hInstApp = ShellExecuteW(information->hwnd, information->lpVerb, information->lpFile,
        information->lpParameters, information->lpDirectory, information->nShow);
    return reinterpret_cast<INT_PTR>(information->hInstApp) > 32;
}

// DDE is refused at its first step, whatever the arguments are.
UINT WINAPI DdeInitializeW(LPDWORD, void (*)(), DWORD, DWORD)
{
    return DMLERR_SYS_ERROR;
}
