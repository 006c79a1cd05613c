#pragma once

#include <string>
#include <vector>

// What the user has switched on in the preferences. Asked anew each time, so a change
// counts at once; what is missing is off.

bool ReadRirurFlag(const char16_t* subKey, const char16_t* name);

// ---- Sharing the screen
bool IsSpanhookAllowed();     // menus of other programs offer to share them
bool IsDwmPickerActive();     // the picker shows pictures of the windows
bool IsMarkerDialogEnabled(); // a frame around what is shared
bool IsDesktopAreaEnabled();  // a part of the desktop may be shared
bool IsUserBlacklistEnabled();
// Programs that the user never shares: names of files. Nothing while the list is off, unless forced.
std::vector<std::u16string> ReadUserBlacklist(bool force);

// ---- The rest
bool IsDocConversionEnabled();
bool IsToastAlignLeft();
bool IsFileUploadProgressEnabled();
