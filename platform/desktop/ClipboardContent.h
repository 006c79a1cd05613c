#pragma once

#include "platform/desktop/ClipboardData.h"

#include "windef.h"

// The clipboard between the plain calls (Clipboard.cpp) and the data objects (OleClipboard.cpp).

OfferedClipboard OwnClipboard(); // null: another program has it
void PutOnClipboard(OfferedClipboard offer);

// The next two wait for the program that has the data, but not long.
std::vector<std::string> SharedNamesOnClipboard();
HGLOBAL FetchFromClipboard(UINT format); // the caller's; null: not there

// What the program's data object has under a name; asked on the thread that set it.
bool RenderOwnForm(const std::string& name, std::string& data);
// The data object of that offer may go.
void ForgetDataObject(const OfferedClipboard& offer);
