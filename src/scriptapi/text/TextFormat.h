#pragma once

#include "scriptapi/PlayerObjects.h"
#include "text/TextFormatRecord.h"

class ArrayObject;

// A format that scripts make, or read from a field.
class TextFormatObject final : public PlayerScriptObject {
public:
    using PlayerScriptObject::PlayerScriptObject;

    static TextFormatObject* create(MovieToplevel* toplevel);

    TextFormatData data;

    // --- Natives. What isn't set reads null, and null unsets it.

    String* get_font() { return textOf(TextFormatData::kFont, data.font); }
    void set_font(String* name);
    String* get_url() { return textOf(TextFormatData::kUrl, data.url); }
    void set_url(String* url) { setText(TextFormatData::kUrl, data.url, url); }
    String* get_target() { return textOf(TextFormatData::kTarget, data.target); }
    void set_target(String* target) { setText(TextFormatData::kTarget, data.target, target); }
    String* get_align();
    void set_align(String* name);
    String* get_display();
    void set_display(String* name);

    Atom get_size() { return numberOf(TextFormatData::kSize, data.size); }
    void set_size(Atom value) { setNumber(TextFormatData::kSize, data.size, value); }
    Atom get_color() { return numberOf(TextFormatData::kColor, int32_t(data.color)); }
    void set_color(Atom value);
    Atom get_leftMargin() { return numberOf(TextFormatData::kLeftMargin, data.leftMargin); }
    void set_leftMargin(Atom value) { setNumber(TextFormatData::kLeftMargin, data.leftMargin, value); }
    Atom get_rightMargin() { return numberOf(TextFormatData::kRightMargin, data.rightMargin); }
    void set_rightMargin(Atom value) { setNumber(TextFormatData::kRightMargin, data.rightMargin, value); }
    Atom get_indent() { return numberOf(TextFormatData::kIndent, data.indent); }
    void set_indent(Atom value) { setNumber(TextFormatData::kIndent, data.indent, value); }
    Atom get_blockIndent() { return numberOf(TextFormatData::kBlockIndent, data.blockIndent); }
    void set_blockIndent(Atom value) { setNumber(TextFormatData::kBlockIndent, data.blockIndent, value); }
    Atom get_leading() { return numberOf(TextFormatData::kLeading, data.leading); }
    void set_leading(Atom value) { setNumber(TextFormatData::kLeading, data.leading, value); }
    Atom get_letterSpacing();
    void set_letterSpacing(Atom value);

    Atom get_bold() { return flagOf(TextFormatData::kBold, data.bold); }
    void set_bold(Atom value) { setFlag(TextFormatData::kBold, data.bold, value); }
    Atom get_italic() { return flagOf(TextFormatData::kItalic, data.italic); }
    void set_italic(Atom value) { setFlag(TextFormatData::kItalic, data.italic, value); }
    Atom get_underline() { return flagOf(TextFormatData::kUnderline, data.underline); }
    void set_underline(Atom value) { setFlag(TextFormatData::kUnderline, data.underline, value); }
    Atom get_bullet() { return flagOf(TextFormatData::kBullet, data.bullet); }
    void set_bullet(Atom value) { setFlag(TextFormatData::kBullet, data.bullet, value); }
    Atom get_kerning() { return flagOf(TextFormatData::kKerning, data.kerning); }
    void set_kerning(Atom value) { setFlag(TextFormatData::kKerning, data.kerning, value); }

    VMObject* get_tabStops();
    void setTabStops(ArrayObject* numbers);

private:
    using Property = TextFormatData::Property;

    bool has(Property property) const { return data.mask & property; }
    bool mark(Property property, bool isSet); // isSet
    String* textOf(Property property, const CharString& text);
    void setText(Property property, CharString& text, String* value);
    Atom numberOf(Property property, int32_t number);
    void setNumber(Property property, int32_t& number, Atom value);
    Atom flagOf(Property property, bool flag) { return has(property) ? Atom::OfBool(flag) : kNullAtom; }
    void setFlag(Property property, bool& flag, Atom value);
};
