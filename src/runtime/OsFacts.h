#pragma once

#include <cstdint>

// What the machine and its user are like, as scripts and servers hear it.

int GetWindowsVersionCode(); // 0: one that the table doesn't know
const char* GetWindowsVersionName();
bool IsWow64();
const char* GetLanguageCode(uint16_t languageId, bool shortForm);
const char* GetUserLanguageCode(int swfVersion, bool shortForm);
const char* GetPlayerUILanguage();
const char* GetManufacturerName(int swfVersion, bool forServers);
