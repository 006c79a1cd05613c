#pragma once

#include "memory/CharString.h"

// Plain text on the clipboard that all programs share. Texts are UTF-8, those of content
// below SWF 6 in the system's code page. Main thread.

bool HasClipboardText();
CharString PlatformGetClipboardText(int swfVersion); // without '\r'; empty: none
bool PlatformSetClipboardText(const char* text, int swfVersion);

// Text with its formats, among players; other programs get the plain text.
CharString GetRichClipboardText();
void SetRichTextClipboard(const char* rich, const char* plain);
