// What scripts and text snapshots ask of a static text. Its glyphs are read again from
// the movie's data each time.

#include "display/StaticText.h"

#include "display/DisplayHooks.h"
#include "display/GlyphTables.h"
#include "display/SObject.h"
#include "display/StageCanvas.h"
#include "display/node/GlyphQueries.h"
#include "memory/Unicode.h"
#include "runtime/PlayerTrace.h"

#include <algorithm>
#include <cstring>

// ---- Characters

namespace {

// Whether the records' next line begins with this one.
class LineBreaks {
public:
    bool IsNewLine(const TextRecords& record)
    {
        const bool isNew = !m_isFirst && m_lastY + record.height < record.y;
        m_isFirst = false;
        m_lastY = record.y;
        return isNew;
    }

private:
    bool m_isFirst = true;
    int32_t m_lastY = 0;
};

struct TextSize {
    int glyphs = 0;
    int lineBreaks = 0;
};

// False when a font is missing or says nothing about its characters.
bool MeasureText(const SObject& node, TextSize& out)
{
    TextRecords records(*node.character);
    LineBreaks lines;
    while (records.Next()) {
        if (!records.font)
            return false;
        if (records.changesFont) {
            const GlyphTables tables(records.font);
            if (tables.IsCorrupt())
                records.font->ReportCorrupt(*node.GetPlayer());
            if (!tables.HasCodes())
                return false;
        }
        out.lineBreaks += lines.IsNewLine(records);
        out.glyphs += records.count;
    }
    return true;
}

} // namespace

bool SObject::GetStaticTextChars(int from, int to, const char16_t* separator, char16_t*& out, bool& newLineSeen)
{
    out = nullptr;
    newLineSeen = false;
    TextSize size;
    if (kind != kKindStaticText || !MeasureText(*this, size) || size.glyphs == 0)
        return false;
    newLineSeen = separator && size.lineBreaks > 0;
    from = std::clamp(from, 0, size.glyphs - 1);
    to = std::max(std::clamp(to, 0, size.glyphs - 1), from);

    const size_t breakLength = separator ? size_t(WideStrLen(separator)) : 0;
    const size_t capacity = size_t(to) - from + 1 + breakLength * size_t(size.lineBreaks) + 1;
    out = static_cast<char16_t*>(FixedNewArray(capacity, sizeof(char16_t), kMayFail));
    char16_t* end = out;
    int index = 0;
    bool isWhole = out;
    TextRecords records(*character);
    LineBreaks lines;
    while (isWhole && records.Next()) {
        // Also behind the last character, when it ends its line.
        if (lines.IsNewLine(records) && from < index && separator)
            end = std::copy(separator, separator + breakLength, end);
        if (index > to)
            break;
        const GlyphTables tables(records.font);
        for (; isWhole && index <= to && records.NextGlyph(); index++) {
            if (index < from)
                continue;
            const int unit = tables.Character(records.glyph);
            isWhole = unit >= 0;
            *end++ = char16_t(unit);
        }
        if (index > to && records.HasMoreGlyphs())
            break;
    }
    if (isWhole && index > to) {
        *end = 0;
        return true;
    }
    FixedFree(out);
    out = nullptr;
    return false;
}

// ---- Glyphs

bool SObject::ForEachStaticGlyph(Matrix2D* transform, GlyphCallback callback, void* user)
{
    if (kind != kKindStaticText)
        return false;
    TextRecords records(*character);
    DisplayHooks* player = GetPlayer();
    Matrix2D outer = transform ? *transform : matrix;
    Matrix2D toTarget;
    MatrixConcat(records.matrix, outer, toTarget);

    const SelectionRecord* selection = props->textSelection;
    if (selection && selection->selectedCount == 0)
        selection = nullptr;
    StaticGlyphInfo info;
    info.node = this;
    Matrix2D pen;
    MatrixIdentity(pen, player);
    while (records.Next()) {
        if (!records.font || records.font->tagCode == kTagDefineFont4)
            return false;
        info.font = records.font;
        info.color = records.color;
        info.height = records.height;
        if (records.movesX)
            pen.tx = records.x;
        if (records.movesY)
            pen.ty = records.y;
        SetLetterSize(pen, records.height, EmSquare(records.font), player);
        while (records.NextGlyph()) {
            info.glyph = records.glyph;
            info.advance = records.advance;
            info.selected = selection && info.index < selection->count && selection->flags[info.index];
            MatrixConcat(pen, toTarget, info.matrix);
            if (!callback(info, user))
                return false;
            pen.tx = WrapAdd(pen.tx, records.advance);
            info.index++;
        }
    }
    return !records.IsUnsafe();
}

bool SObject::GetGlyphBox(CharacterDef* font, int glyph, IntRect& out) const
{
    return kind == kKindStaticText && GlyphTables(font).GetBox(glyph, out);
}

namespace {

constexpr int kSelectionMargin = 32; // em units around a selected glyph

struct SelectionBounds {
    IntRect bounds;

    static bool Add(StaticGlyphInfo& glyph, void* user)
    {
        IntRect box;
        if (glyph.selected && glyph.node->GetGlyphBox(glyph.font, glyph.glyph, box)) {
            box.Inflate(kSelectionMargin);
            static_cast<SelectionBounds*>(user)->bounds.UnionWith(MatrixTransformRect(glyph.matrix, box));
        }
        return true;
    }
};

struct NearestGlyph {
    IntPoint point;
    int offset;
    int32_t* bestDistance;
    int* nearestIndex;
    int found = -1;

    static bool Visit(StaticGlyphInfo& glyph, void* user) { return static_cast<NearestGlyph*>(user)->Visit(glyph); }
    bool Visit(const StaticGlyphInfo& glyph);
};

bool NearestGlyph::Visit(const StaticGlyphInfo& glyph)
{
    constexpr int64_t kTooFar = 0x7fff;

    IntRect box;
    if (!glyph.node->GetGlyphBox(glyph.font, glyph.glyph, box))
        return true;
    if (bestDistance) {
        const IntPoint center
            = MatrixTransformPoint(glyph.matrix, { (box.xmin + box.xmax) / 2, (box.ymin + box.ymax) / 2 });
        const int64_t dx = int64_t(center.x) - point.x;
        const int64_t dy = int64_t(center.y) - point.y;
        const bool isNear = std::max({ dx, -dx, dy, -dy }) < kTooFar;
        if (isNear && dx * dx + dy * dy < *bestDistance) {
            *bestDistance = int32_t(dx * dx + dy * dy);
            if (nearestIndex)
                *nearestIndex = offset + glyph.index;
        }
    }
    Matrix2D toEm;
    if (MatrixInvertChecked(glyph.matrix, toEm, glyph.node->GetPlayer())
        && box.ContainsPoint(MatrixTransformPoint(toEm, point)))
        found = offset + glyph.index;
    return found < 0;
}

} // namespace

IntRect GetSelectionBounds(SObject& node, Matrix2D& toDevice)
{
    SelectionBounds selection;
    node.ForEachStaticGlyph(&toDevice, SelectionBounds::Add, &selection);
    return selection.bounds;
}

int SObject::FindStaticGlyphNear(int offset, int x, int y, int32_t* bestDistance, int* nearestIndex)
{
    NearestGlyph search = { { x, y }, offset, bestDistance, nearestIndex };
    ForEachStaticGlyph(nullptr, NearestGlyph::Visit, &search);
    return search.found;
}

// ---- The selection

bool SObject::EnsureTextSelection(int count)
{
    if (kind != kKindStaticText || count < 0)
        return false;
    uint32_t color = SelectionRecord::kDefaultColor;
    if (const SelectionRecord* old = props->textSelection) {
        if (old->count == count)
            return true;
        TraceAssert();
        color = old->color;
        FreeTextSelection();
    }
    auto* record = new SelectionRecord(color, count);
    if (!record->flags) {
        TraceAssert();
        delete record;
        return false;
    }
    SetTextSelection(record);
    return true;
}

static void MarkTextChanged(SObject& node)
{
    node.GetDisplay()->MarkRenderNeeded();
    node.flags |= SObject::kChanged;
    node.MarkAncestorsChanged();
}

void SObject::FreeTextSelection()
{
    if (!props->textSelection)
        return;
    if (props->textSelection->selectedCount > 0)
        MarkTextChanged(*this);
    SetTextSelection(nullptr);
}

void SObject::SetTextSelectionColor(int count, uint32_t argb)
{
    if (!EnsureTextSelection(count)) {
        TraceAssert();
        return;
    }
    props->textSelection->color = argb;
    MarkTextChanged(*this);
}

void SObject::SetTextSelected(int count, int from, int to, bool selected)
{
    if (!EnsureTextSelection(count) || from < 0 || from > to || !IsTextSelectionRangeValid(from, to)) {
        TraceAssert();
        return;
    }
    SelectionRecord& record = *props->textSelection;
    const auto countSelected = [&] { return int32_t(std::count(record.flags, record.flags + record.count, 1)); };
    std::memset(record.flags + from, selected, size_t(to) - from + 1);
    const int32_t now = countSelected();
    if (now == record.selectedCount)
        return;
    record.selectedCount = now;
    MarkTextChanged(*this);
}

bool SObject::IsTextSelectionRangeValid(int from, int to) const
{
    return props->textSelection && from <= to && to < props->textSelection->count;
}

bool SObject::IsTextRangeSelected(int from, int to) const
{
    if (kind != kKindStaticText || !props->textSelection)
        return false;
    if (from < 0 || !IsTextSelectionRangeValid(from, to)) {
        TraceAssert();
        return false;
    }
    const uint8_t* flags = props->textSelection->flags;
    return std::find(flags + from, flags + to + 1, 1) != flags + to + 1;
}
