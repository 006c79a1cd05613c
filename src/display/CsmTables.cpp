#include "display/CsmTables.h"

#include "display/TextRenderOptions.h"

#include <algorithm>
#include <cmath>

// ---- What the program knows itself

namespace {

struct BuiltInRow {
    float points;
    int colorType;
    float outside;
    float inside;
};

constexpr BuiltInRow kDefaultRows[] = {
    { 16, 1, -0.56f, 0.5f },
    { 32, 1, -0.8f, 0.8f },
    { 16, 0, -0.56f, 0.5f },
    { 32, 0, -0.8f, 0.8f },
};

constexpr BuiltInRow kUsualRows[] = {
    { 6, 0, -0.44f, 0.436f },
    { 8, 0, -0.43f, 0.494f },
    { 9, 0, -0.42f, 0.56f },
    { 13, 0, -0.42f, 0.56f },
    { 20, 0, -0.47f, 0.61f },
    { 6, 1, -0.675f, 0.075f },
    { 9, 1, -0.545f, 0.305f },
    { 12, 1, -0.5f, 0.44f },
    { 20, 1, -0.55f, 0.65f },
};

constexpr const char* kFonts[] = { "Andale Mono IPA", "Arial", "Arial Italic", "Arial Black", "Bell MT",
    "Bernard MT Condensed", "Bodoni MT", "Bookman OS", "Calisto MT", "Castellar", "Centaur", "Century Gothic",
    "Century Schoolbook", "Colona MT", "Comic Sans MS", "Courier New", "Curlz MT", "Engravers MT", "Felix Titling",
    "Footlight MT Light", "Forte", "Garamond", "Georgia", "Gill Sans MT", "Helvetica", "Impact", "Imprint MT Shadow",
    "Lucida Console", "Lucida Sans Regular", "Matura MT Script Capitals", "OCR A Extended", "Old English Text MT",
    "Onyx", "Palace Script MT", "Perpetua", "Perpetua Titling MT Light", "Rockwell", "Script MT Bold", "Tahoma",
    "Times New Roman", "Trebuchet MS", "Tw Cen MT", "Verdana", "Webdings", "Windgdings" };
constexpr const char* kItalicFonts[] = { "Arial", "Georgia", "Times New Roman" };

template <size_t N> void AddRows(CsmFontEntry* entry, const BuiltInRow (&rows)[N])
{
    constexpr float kPixelsPerPoint = 1.3333334f;
    for (const BuiltInRow& row : rows)
        entry->rows.Add({ row.points * kPixelsPerPoint, row.colorType, row.inside, row.outside });
}

} // namespace

// ---- Lists

CsmTableList::~CsmTableList()
{
    for (CsmFontEntry* entry : m_entries)
        delete entry;
}

void CsmTableList::AddBuiltIns()
{
    AddRows(Add("default", CsmFontEntry::kNormal), kDefaultRows);
    for (const char* font : kFonts)
        AddRows(Add(font, CsmFontEntry::kNormal), kUsualRows);
    for (const char* font : kItalicFonts)
        AddRows(Add(font, CsmFontEntry::kItalic), kUsualRows);
}

CsmFontEntry* CsmTableList::Add(const char* name, int style)
{
    auto* entry = new CsmFontEntry;
    entry->name = name;
    entry->style = style;
    m_entries.Add(entry);
    return entry;
}

CsmFontEntry* CsmTableList::Find(const char* name, int style) const
{
    CsmFontEntry* boldItalic = nullptr;
    for (CsmFontEntry* entry : m_entries) {
        if (!entry->name.Equals(name))
            continue;
        if (entry->style == style)
            return entry;
        if (style != CsmFontEntry::kNormal && entry->style == CsmFontEntry::kBoldItalic)
            boldItalic = entry;
    }
    return boldItalic;
}

CsmFontEntry* CsmTableList::Replace(const char* name, int style)
{
    CsmFontEntry* entry = Find(name, style);
    if (!entry)
        return Add(name, style);
    entry->rows.Clear();
    return entry;
}

// ---- Rows

int CsmColorType(uint32_t argb)
{
    const int light = 11 * int(argb & 0xff) + 59 * int(argb >> 8 & 0xff) + 30 * int(argb >> 16 & 0xff);
    return light > 20000;
}

CsmRowPair FindCsmRows(const CsmFontEntry& entry, float size, int colorType)
{
    CsmRowPair found;
    for (const CsmSettings& row : entry.rows) {
        if (row.colorClass != colorType)
            continue;
        if (row.fontSize <= size) {
            if (!found.lower || row.fontSize >= found.lower->fontSize)
                found.lower = &row;
        } else if (!found.upper || row.fontSize < found.upper->fontSize) {
            found.upper = &row;
        }
    }
    return found;
}

// Scripts set these, so they may be anything.
static float Limited(float value, float most)
{
    constexpr float kUnits = 10000;
    return std::isnan(value) ? 0 : std::clamp(value / kUnits, -most, most);
}

CsmSettings InterpolateCsmRow(const TextRenderOptions* options, float size, CsmRowPair rows)
{
    CsmSettings row;
    if (rows.lower)
        row = *rows.lower;
    else if (rows.upper)
        row = *rows.upper;
    if (rows.lower && rows.upper) {
        const float t = (size - rows.lower->fontSize) / (rows.upper->fontSize - rows.lower->fontSize);
        row.insideCutoff += (rows.upper->insideCutoff - rows.lower->insideCutoff) * t;
        row.outsideCutoff += (rows.upper->outsideCutoff - rows.lower->outsideCutoff) * t;
    }
    const float sharp = Limited(options ? options->sharpness : 0, 0.04f);
    const float thick = Limited(options ? options->thickness : 0, 0.02f);
    const bool isAbsolute = options && options->absolute;
    row.adjustedOutside = (0.5f * sharp - thick) * size + (isAbsolute ? 0 : row.outsideCutoff);
    row.adjustedInside = (-0.5f * sharp - thick) * size + (isAbsolute ? 0 : row.insideCutoff);
    return row;
}
