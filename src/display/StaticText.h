#pragma once

#include "memory/FixedSizeHeap.h"
#include "swf/Geometry.h"
#include "swf/SParser.h"

class CharacterDef;
class SObject;

// What a text snapshot has selected of one static text.
struct SelectionRecord : FixedObject {
    static constexpr uint32_t kDefaultColor = 0xffffff00; // opaque yellow

    SelectionRecord(uint32_t argb, int glyphCount);
    ~SelectionRecord() { FixedFree(flags); }
    SelectionRecord(const SelectionRecord&) = delete;
    SelectionRecord& operator=(const SelectionRecord&) = delete;

    uint32_t color;
    int32_t count;
    uint8_t* flags; // one a glyph; null when memory failed
    int32_t selectedCount = 0;
};

// One glyph of a static text, for the callback of SObject::ForEachStaticGlyph.
struct StaticGlyphInfo {
    SObject* node = nullptr;
    CharacterDef* font = nullptr;
    uint32_t color = 0; // ARGB; 0 before any colour was named
    int32_t glyph = 0;
    int32_t height = 0;  // twips
    int32_t advance = 0; // twips
    Matrix2D matrix;     // from em units
    bool selected = false;
    int32_t index = 0; // in the text
};

// Walks the records of a static text, where each may change the font, the colour and
// the pen, and their glyphs. What a record doesn't say stays.
class TextRecords {
public:
    explicit TextRecords(const CharacterDef& text);

    bool Next();      // past the glyphs that are left; false at the end, also of bad data
    bool NextGlyph(); // false behind the last one of the record
    bool HasMoreGlyphs() const { return m_left > 0; }
    bool IsUnsafe() const { return m_reader.IsUnsafe(); }

    Matrix2D matrix; // of the whole text

    bool changesFont = false;     // in this record
    bool movesX = false;          // in this record
    bool movesY = false;          // in this record
    CharacterDef* font = nullptr; // null for an id that names none
    uint32_t color = 0;
    int32_t x = 0;
    int32_t y = 0;
    int32_t height = 0;
    int32_t count = 0;

    int32_t glyph = 0;
    int32_t advance = 0;

private:
    const CharacterDef& m_text;
    SParser m_reader;
    int m_glyphBits = 0;
    int m_advanceBits = 0;
    int m_left = 0; // glyphs of the record
};
