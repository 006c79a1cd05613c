#include "scriptapi/text/engine/FontDescription.h"

#include "display/CharacterDef.h"
#include "memory/Unicode.h"
#include "player/CorePlayer.h"
#include "player/movie/ScriptThread.h"
#include "text/TextEngineHost.h"
#include "textengine/font/FontSet.h"
#include "vm/String.h"

#include <string_view>

namespace {

constexpr int kBold = 1, kItalic = 2;

struct GenericName {
    std::u16string_view name;
    std::u16string_view family;
};
constexpr GenericName kGenericNames[] = {
    { u"_sans", u"Arial" },
    { u"_serif", u"Times New Roman" },
    { u"_typewriter", u"Courier New" },
    { u"_\u30b4\u30b7\u30c3\u30af", u"MS PGothic" },
    { u"_\u7b49\u5e45", u"MS Gothic" },
    { u"_\u660e\u671d", u"MS PMincho" },
};

tle_font* FindDeviceFont(TextEngineHost& engine, std::u16string_view name, int style, tle_status& status)
{
    for (const GenericName& generic : kGenericNames) {
        if (generic.name == name)
            name = generic.family;
    }
    LockGuard guard(engine.Gate());
    return tle_find_font(
        &status, engine.Fonts(), { name.data(), int32_t(name.size()), bool(style & kBold), bool(style & kItalic) });
}

tle_font* FindEmbeddedFont(ScriptThread* movie, const char* name, int style)
{
    CharacterDef* const font = movie ? movie->FindFontByName(name, style, false) : nullptr;
    return font ? static_cast<tle_font*>(font->GetEngineFont()) : nullptr;
}

} // namespace

TextEngineHost& TextEngineOf(PlayerScriptObject* object)
{
    return TextEngineHost::Of(*object->player()->globals, object->toplevel());
}

tle_font* FontDescriptionObject::findFont(TextEngineHost& engine, ScriptThread* movie)
{
    constexpr int kLongestName = 256;
    constexpr int kMostNames = 100; // the system takes its time for each that is new
    constexpr int kEmbedded = 1;    // fontLookup

    const int style = (slots._fontWeight ? kBold : 0) | (slots._fontPosture ? kItalic : 0);
    const String* const names = slots._fontName;
    tle_font* font = nullptr;
    tle_status status = 0;
    for (int at = 0, tried = 0; names && at < names->length() && !font && !status && tried < kMostNames;
         at++, tried++) {
        char16_t piece[kLongestName];
        int length = 0;
        for (; at < names->length() && names->codeUnitAt(at) != u','; at++) {
            const char16_t unit = names->codeUnitAt(at);
            if (length < kLongestName && (unit != u' ' || length > 0))
                piece[length++] = unit;
        }
        while (length > 0 && piece[length - 1] == u' ')
            length--;
        if (slots._fontLookup == kEmbedded) {
            char* const name = UTF16ToUTF8Dup(piece, size_t(length), false);
            font = FindEmbeddedFont(movie, name, style);
            FixedFree(name);
        } else if (length > 0) {
            font = FindDeviceFont(engine, { piece, size_t(length) }, style, status);
        }
    }
    ThrowTextEngineError(status, toplevel());
    return font ? font : engine.BuiltinNotdefFont(style & kBold, style & kItalic, toplevel());
}

bool FontDescriptionClass::hasEmbeddedFont(String* fontName, int32_t style)
{
    return FindEmbeddedFont(toplevel()->getCurrentScriptThread(), Utf8StringCopy(fontName).c_str(), style);
}

bool FontDescriptionClass::hasDeviceFont(String* fontName, int32_t style)
{
    std::u16string name;
    for (int i = 0; i < fontName->length(); i++)
        name += fontName->codeUnitAt(i);
    TextEngineHost& engine = TextEngineHost::Of(*player()->globals, toplevel());
    tle_status status = 0;
    const tle_font_desc desc = { name.data(), int32_t(name.size()), bool(style & kBold), bool(style & kItalic) };
    LockGuard guard(engine.Gate());
    return tle_find_font(&status, engine.Fonts(), desc);
}
