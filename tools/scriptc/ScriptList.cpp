#include "tools/scriptc/ScriptList.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>

bool ReadTextFile(const std::string& path, std::string& text)
{
    std::ifstream file(path, std::ios::binary);
    if (!file || std::filesystem::is_directory(path)) // which opens, and then throws
        return false;
    text.assign((std::istreambuf_iterator<char>(file)), {});
    return !file.bad();
}

static bool ReadScriptFolder(const std::string& folder, std::vector<ScriptFile>& files, std::string& missing)
{
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        if (entry.path().extension() == ".sl3")
            names.push_back(entry.path().string());
    }
    std::sort(names.begin(), names.end());
    for (const std::string& name : names) {
        files.push_back({ name, {} });
        missing = name;
        if (!ReadTextFile(name, files.back().text))
            return false;
    }
    return true;
}

bool ReadScriptList(const std::string& list, std::vector<ScriptFile>& files, std::string& missing)
{
    if (std::filesystem::is_directory(list))
        return ReadScriptFolder(list, files, missing);
    std::string text;
    missing = list;
    if (!ReadTextFile(list, text))
        return false;
    const std::string folder = list.substr(0, list.rfind('/') + 1);
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line.substr(0, line.find('#')));
        bool joinsPrevious = false;
        for (std::string name; words >> name; joinsPrevious = true) {
            files.push_back({ folder + name, {}, joinsPrevious });
            missing = folder + name;
            if (!ReadTextFile(missing, files.back().text))
                return false;
        }
    }
    return true;
}

bool ReadScriptErrors(const std::string& header, ScriptErrors& errors)
{
    std::string text;
    if (!ReadTextFile(header, text))
        return false;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        std::string name, equals;
        int number = 0;
        if (words >> name >> equals >> number && equals == "=")
            errors[name] = number;
    }
    return !errors.empty();
}

std::string NameInDepfile(const std::string& path)
{
    std::string name;
    for (const char letter : path) {
        if (letter == ' ' || letter == '#')
            name += '\\';
        if (letter == '$')
            name += '$';
        name += letter;
    }
    return name;
}
