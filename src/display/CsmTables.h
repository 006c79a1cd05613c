#pragma once

#include "memory/CharString.h"
#include "memory/OwnedPtr.h"
#include "memory/PlainArray.h"
#include "raster/GlyphRun.h"

class SObject;
struct TextRenderOptions;

// How far inside and outside an outline a glyph's coverage begins and ends, by font,
// size and the brightness of the text. Content may bring tables of its own.

struct CsmFontEntry : FixedObject {
    enum Style : int { kNormal = 0, kBold = 1, kItalic = 2, kBoldItalic = 3 };

    CharString name;
    int style = kNormal;
    PlainArray<CsmSettings> rows;
};

struct CsmRowPair {
    const CsmSettings* lower = nullptr; // of the size or the next smaller one
    const CsmSettings* upper = nullptr;

    bool IsEmpty() const { return !lower && !upper; }
};

class CsmTableList : public FixedObject {
public:
    CsmTableList() = default;
    ~CsmTableList();
    CsmTableList(const CsmTableList&) = delete;
    CsmTableList& operator=(const CsmTableList&) = delete;

    void AddBuiltIns();
    CsmFontEntry* Find(const char* name, int style) const; // null: none
    CsmFontEntry* Replace(const char* name, int style);    // without rows

private:
    CsmFontEntry* Add(const char* name, int style);

    PlainArray<CsmFontEntry*> m_entries;
};

int CsmColorType(uint32_t argb); // 1 for light text
CsmRowPair FindCsmRows(const CsmFontEntry& entry, float size, int colorType);
// The cut-offs of the size between two rows; null options: as they are.
CsmSettings InterpolateCsmRow(const TextRenderOptions* options, float size, CsmRowPair rows);
