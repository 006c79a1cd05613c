#include "platform/kernel/KeyFile.h"

#include "platform/kernel/Lines.h"

#include <algorithm>

namespace {

// "\s" and its like, which every value may hold.
std::string Unescape(std::string_view value)
{
    std::string text;
    for (size_t i = 0; i < value.size(); i++) {
        if (value[i] != '\\' || i + 1 == value.size()) {
            text += value[i];
            continue;
        }
        switch (value[++i]) {
        case 's':
            text += ' ';
            break;
        case 'n':
            text += '\n';
            break;
        case 't':
            text += '\t';
            break;
        case 'r':
            text += '\r';
            break;
        case '\\':
            text += '\\';
            break;
        default:
            (text += '\\') += value[i];
        }
    }
    return text;
}

// An argument may hold codes for what the program is asked to open. The others
// (icon, name, place of the entry) are of no use here.
std::string ReplaceCodes(std::string_view argument, bool& takesTarget)
{
    std::string text;
    for (size_t i = 0; i < argument.size(); i++) {
        if (argument[i] != '%' || i + 1 == argument.size()) {
            text += argument[i];
            continue;
        }
        switch (argument[++i]) {
        case 'u':
        case 'U':
        case 'f':
        case 'F':
            text += "%1";
            takesTarget = true;
            break;
        case '%':
            text += '%';
            break;
        }
    }
    return text;
}

// Blanks separate; between double quotes a backslash keeps the next character.
bool SplitCommand(std::string_view command, std::vector<std::string>& arguments)
{
    bool takesTarget = false;
    size_t i = 0;
    while (true) {
        while (i < command.size() && command[i] == ' ')
            i++;
        if (i == command.size())
            break;
        std::string argument;
        bool quoted = false;
        for (; i < command.size() && (quoted || command[i] != ' '); i++) {
            if (command[i] == '"')
                quoted = !quoted;
            else if (quoted && command[i] == '\\' && i + 1 < command.size())
                argument += command[++i];
            else
                argument += command[i];
        }
        if (quoted)
            return false;
        const std::string replaced = ReplaceCodes(argument, takesTarget);
        if (!replaced.empty() || argument.empty())
            arguments.push_back(replaced);
    }
    if (arguments.empty() || arguments[0].empty())
        return false;
    if (!takesTarget)
        arguments.push_back("%1");
    return true;
}

} // namespace

std::string_view FindKey(std::string_view text, std::string_view group, std::string_view key)
{
    bool inGroup = false;
    LineReader lines(text);
    for (std::string_view line; lines.Next(line);) {
        if (line.front() == '[') {
            if (inGroup)
                break;
            inGroup = line.back() == ']' && line.substr(1, line.size() - 2) == group;
            continue;
        }
        const size_t equals = line.find('=');
        if (inGroup && equals != line.npos && Trim(line.substr(0, equals)) == key)
            return Trim(line.substr(equals + 1));
    }
    return {};
}

std::vector<std::string> SplitList(std::string_view value)
{
    std::vector<std::string> parts;
    while (!value.empty()) {
        const size_t end = std::min(value.find(';'), value.size());
        if (const std::string_view part = Trim(value.substr(0, end)); !part.empty())
            parts.emplace_back(part);
        value.remove_prefix(std::min(value.size(), end + 1));
    }
    return parts;
}

bool ReadDesktopEntry(std::string_view text, DesktopEntry& entry)
{
    const auto find = [text](std::string_view key) { return FindKey(text, "Desktop Entry", key); };
    if (find("Type") != "Application" || find("Hidden") == "true" || find("Terminal") == "true")
        return false;
    const std::vector<std::string> categories = SplitList(find("Categories"));
    entry.isBrowser = std::find(categories.begin(), categories.end(), "WebBrowser") != categories.end();
    entry.command.clear();
    return SplitCommand(Unescape(find("Exec")), entry.command);
}
