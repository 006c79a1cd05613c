#pragma once

#include <string>
#include <string_view>
#include <vector>

// Desktop entries and lists of default applications: groups in brackets, and
// lines "key=value" in them.

// The value of the key in the first group of that name; empty when missing.
std::string_view FindKey(std::string_view text, std::string_view group, std::string_view key);

// The parts of a value between ';'. Empty ones are left out.
std::vector<std::string> SplitList(std::string_view value);

// What a desktop entry says about starting its program.
struct DesktopEntry {
    std::vector<std::string> command; // the program, then its arguments; "%1" stands for what it opens
    bool isBrowser = false;
};

// False when the text is not the entry of a program that can be started.
bool ReadDesktopEntry(std::string_view text, DesktopEntry& entry);
