#pragma once

#include "windef.h"

#include <map>
#include <string>
#include <string_view>

// The registry as one text:
//
//   [HKEY_CURRENT_USER\Software\Example]
//   @="the default value"
//   "Number"=dword:0000002a
//   "Other"=hex(3):00ff
//
// Names of keys and values ignore case; the first spelling stays.

struct RegistryValue {
    std::u16string name;
    DWORD type;
    std::string data; // as the program gave it; texts are UTF-16 with their final 0
};

struct RegistryKey {
    std::u16string path;
    std::map<std::u16string, RegistryValue> values; // by folded name
};

// By folded path. A key above others need not be there itself.
using RegistryKeys = std::map<std::u16string, RegistryKey>;

// Lines that make no sense are left out.
RegistryKeys ReadRegistryText(std::string_view text);
std::string WriteRegistryText(const RegistryKeys& keys);

// Whether the text form can hold the name of a key or value: no control
// characters and no half of a pair.
bool IsRegistryName(std::u16string_view name);
