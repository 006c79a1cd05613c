#include "tools/scriptc/ScriptList.h"

#include <fstream>
#include <iterator>
#include <sstream>

bool ReadTextFile(const std::string& path, std::string& text)
{
    std::ifstream file(path, std::ios::binary);
    if (!file)
        return false;
    text.assign((std::istreambuf_iterator<char>(file)), {});
    return !file.bad();
}

bool ReadScriptList(const std::string& list, std::vector<ScriptFile>& files, std::string& missing)
{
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
