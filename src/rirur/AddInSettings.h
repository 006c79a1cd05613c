#pragma once

#include "rirur/ToastTheme.h"

#include <map>
#include <string>
#include <vector>

// What the user has chosen in the preferences. Asked anew each time, so a change counts at
// once; what is missing is off.

constexpr char16_t kRirurKey[] = u"Software\\Orvex\\ParlavoRirur";
constexpr char16_t kCustomKey[] = u"Software\\Orvex\\ParlavoRirur\\Custom";
constexpr char16_t kShareKey[] = u"Software\\Orvex\\ParlavoRirur\\ScreenShare";

bool ReadRirurFlag(const char16_t* subKey, const char16_t* name);
void WriteRirurFlag(const char16_t* subKey, const char16_t* name, bool isOn);

// ---- Sharing the screen
bool IsSpanhookAllowed();     // menus of other programs offer to share them
bool IsDwmPickerActive();     // the picker shows pictures of the windows
bool IsMarkerDialogEnabled(); // a frame around what is shared
bool IsDesktopAreaEnabled();  // a part of the desktop may be shared
bool IsUserBlacklistEnabled();
// Programs that the user never shares: names of files. Nothing while the list is off, unless forced.
std::vector<std::u16string> ReadUserBlacklist(bool force);
void WriteUserBlacklist(const std::vector<std::u16string>& programs);

// ---- The rest
bool IsDocConversionEnabled();
bool IsToastAlignLeft();
bool IsFileUploadProgressEnabled();

// ---- Colours
std::map<std::u16string, ToastTheme> ReadToastThemes(); // that the user has saved, by name
bool WriteToastTheme(const std::u16string& name, const ToastTheme& theme);
// The user's own in the dialog of colours.
constexpr int kCustomColours = 16;
void ReadCustomColours(COLORREF (&colours)[kCustomColours]);
void WriteCustomColours(const COLORREF (&colours)[kCustomColours]);
