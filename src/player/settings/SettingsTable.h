#pragma once

#include <cstdint>

// Each setting with its place, its values and its usual value.

enum class SettingType { integer, boolean, text };

struct SettingRow {
    const char* name;
    bool belongsToSite;
    SettingType type;
    int low, high;     // of an integer
    const char* usual; // null: none
};

const SettingRow* FindSettingRow(const char* name); // null: no such setting
bool IsSettingValue(const SettingRow& row, const char* text);
