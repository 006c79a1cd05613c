#include "host/SystemClipboard.h"

#include "memory/Unicode.h"
#include "runtime/PlayerTrace.h"

#include "clipboard.h"
#include "windows.h"

#include <algorithm>
#include <cstring>
#include <string>

namespace {

constexpr int kFirstUtf8Version = 6;

UINT RichTextClipboardFormat()
{
    static const UINT s_format = RegisterClipboardFormatW(u"Orvex Zyrel Player Rich Text");
    return s_format;
}

HGLOBAL MakeBlock(const void* data, size_t size)
{
    const HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE | GMEM_DDESHARE, size);
    void* to = block ? GlobalLock(block) : nullptr;
    if (!to)
        return nullptr;
    memcpy(to, data, size);
    GlobalUnlock(block);
    return block;
}

template <class Unit> std::basic_string<Unit> ReadBlock(HANDLE block)
{
    const auto* data = block ? static_cast<const Unit*>(GlobalLock(block)) : nullptr;
    if (!data)
        return {};
    const Unit* end = data + GlobalSize(block) / sizeof(Unit);
    std::basic_string<Unit> text(data, std::find(data, end, Unit(0)));
    GlobalUnlock(block);
    std::erase(text, Unit('\r'));
    return text;
}

} // namespace

bool HasClipboardText()
{
    return IsClipboardFormatAvailable(CF_UNICODETEXT) || IsClipboardFormatAvailable(RichTextClipboardFormat());
}

CharString PlatformGetClipboardText(int swfVersion)
{
    CharString text;
    if (!OpenClipboard(nullptr))
        return text;
    if (swfVersion < kFirstUtf8Version) {
        text = ReadBlock<char>(GetClipboardData(CF_TEXT)).c_str();
    } else {
        char* utf8 = UTF16ToUTF8Dup(ReadBlock<char16_t>(GetClipboardData(CF_UNICODETEXT)).c_str());
        text = utf8;
        FixedFree(utf8);
    }
    CloseClipboard();
    return text;
}

bool PlatformSetClipboardText(const char* text, int swfVersion)
{
    if (!text || !*text)
        return false;
    UINT format = CF_TEXT;
    HGLOBAL block;
    if (swfVersion < kFirstUtf8Version) {
        block = MakeBlock(text, strlen(text) + 1);
    } else {
        format = CF_UNICODETEXT;
        char16_t* wide = UTF8ToUTF16Dup(text);
        block = wide ? MakeBlock(wide, (std::char_traits<char16_t>::length(wide) + 1) * sizeof(char16_t)) : nullptr;
        FixedFree(wide);
    }
    if (!block || !OpenClipboard(nullptr)) {
        GlobalFree(block);
        return false;
    }
    const bool isSet = EmptyClipboard() && SetClipboardData(format, block) == block;
    if (!isSet) {
        TraceAssert();
        GlobalFree(block);
    }
    CloseClipboard();
    return isSet;
}

CharString GetRichClipboardText()
{
    CharString text;
    if (!OpenClipboard(nullptr))
        return text;
    text = ReadBlock<char>(GetClipboardData(RichTextClipboardFormat())).c_str();
    CloseClipboard();
    return text;
}

void SetRichTextClipboard(const char* rich, const char* plain)
{
    if (!PlatformSetClipboardText(plain, kFirstUtf8Version) || !OpenClipboard(nullptr))
        return;
    const HGLOBAL block = MakeBlock(rich, strlen(rich) + 1);
    if (SetClipboardData(RichTextClipboardFormat(), block) != block) {
        TraceAssert();
        GlobalFree(block);
    }
    CloseClipboard();
}
