#pragma once

#include <cstdint>
#include <string>

// The program that a process runs. All empty when nobody may know.
struct ProcessImage {
    std::string name; // of its file, in lower case; UTF-8
    std::u16string path;
    bool is32Bit = true;
};

ProcessImage GetProcessImageInfo(uint32_t processId);

std::string ToUtf8Text(std::u16string_view text);
std::u16string ToUtf16Text(std::string_view text);
std::u16string ToLabelText(std::u16string_view text); // for buttons and menus, where "&" marks a key
std::string ToLowerText(std::string_view text);       // UTF-8
