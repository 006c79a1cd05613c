#include "tools/scriptc/TestScript.h"

#include "tools/scriptc/ScriptList.h"

#include <algorithm>
#include <filesystem>
#include <sstream>

namespace {

// What stands behind a mark like "//= "; false without one.
bool TextBehind(const std::string& line, const char* mark, std::string& text)
{
    const size_t at = line.find(mark);
    if (at == std::string::npos)
        return false;
    text = line.substr(at + 3);
    if (text.starts_with(" "))
        text.erase(0, 1);
    return true;
}

} // namespace

bool TestScript::Read(const std::string& path)
{
    *this = {};
    const std::filesystem::path file(path);
    std::filesystem::path stem = file;
    stem.replace_extension();
    if (std::filesystem::is_directory(stem)) {
        std::vector<std::filesystem::path> others;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(stem)) {
            if (entry.path().extension() == file.extension())
                others.push_back(entry.path());
        }
        std::sort(others.begin(), others.end());
        for (const auto& other : others) {
            files.push_back({ other.string(), {} });
            ReadTextFile(other.string(), files.back().text);
        }
    }
    files.push_back({ path, {} });
    if (!ReadTextFile(path, files.back().text))
        return false;

    std::istringstream lines(files.back().text);
    std::string line;
    std::string text;
    for (int number = 1; std::getline(lines, line); number++) {
        if (number == 1 && TextBehind(line, "//!", text)) {
            std::istringstream words(text);
            for (std::string word; words >> word;)
                options[word.substr(0, word.find('='))] = word.substr(word.find('=') + 1);
        }
        if (TextBehind(line, "//=", text))
            output += text + "\n";
        while (TextBehind(line, "//?", text)) {
            line = text;
            text.resize(std::min(text.find("//?"), text.size()));
            text.resize(text.find_last_not_of(' ') + 1);
            messages.push_back({ number, text });
        }
    }
    std::string separate;
    if (ReadTextFile(stem.replace_extension(".out").string(), separate))
        output = separate;
    return true;
}

std::string TestScript::CompareMessages(const std::string& compiled) const
{
    std::string wrong;
    std::vector<Message> missing = messages;
    std::istringstream lines(compiled);
    for (std::string line; std::getline(lines, line);) {
        const std::string start = files.back().name + ":";
        const int number = line.starts_with(start) ? std::atoi(line.c_str() + start.size()) : 0;
        const auto expected = std::find_if(missing.begin(), missing.end(),
            [&](const Message& m) { return m.line == number && line.find(m.text) != std::string::npos; });
        if (expected == missing.end())
            wrong += "not expected: " + line + "\n";
        else
            missing.erase(expected);
    }
    for (const Message& message : missing)
        wrong += "missing in line " + std::to_string(message.line) + ": " + message.text + "\n";
    return wrong;
}
