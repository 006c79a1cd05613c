#include "platform/kernel/UserDirs.h"

#include "platform/kernel/Lines.h"

namespace {

// The text between double quotes, with its backslashes resolved.
std::string Unquote(std::string_view value)
{
    std::string text;
    if (value.empty() || value.front() != '"')
        return text;
    for (size_t i = 1; i < value.size() && value[i] != '"'; i++) {
        if (value[i] == '\\' && i + 1 < value.size())
            i++;
        text += value[i];
    }
    return text;
}

// Without separators at the end, so that "$HOME/" is seen to be the home folder.
void TrimSeparators(std::string& path)
{
    while (!path.empty() && path.back() == '/')
        path.pop_back();
}

bool HoldsHome(const std::string& path, const std::string& home)
{
    return home == path || home.starts_with(path + "/") || (path + "/").find("/../") != path.npos;
}

} // namespace

std::string FindUserDirectory(std::string_view text, std::string_view key, const std::string& home)
{
    std::string found;
    LineReader lines(text);
    for (std::string_view line; lines.Next(line);) {
        const size_t equals = line.find('=');
        if (equals == line.npos || Trim(line.substr(0, equals)) != key)
            continue;
        std::string path = Unquote(Trim(line.substr(equals + 1)));
        constexpr std::string_view kHome = "$HOME";
        if (path.starts_with(kHome) && (path.size() == kHome.size() || path[kHome.size()] == '/'))
            path.replace(0, kHome.size(), home);
        TrimSeparators(path);
        found = path.starts_with('/') && !HoldsHome(path, home) ? path : "";
    }
    return found;
}
