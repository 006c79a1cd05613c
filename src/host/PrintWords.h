#pragma once

#include "swf/Geometry.h"

class SObject;
struct PrintedPages;

// From a node to what surrounds the clip that is printed: how the clip was turned and scaled counts.
Matrix2D MatrixToPage(const SObject& clip, SObject& node);

// Whether the paper shows a field's text as text, in a font of the system; else as outlines.
bool IsPrintedAsText(SObject& field);

// The texts of a clip, word by word, each where it stands.
class PrintedWords {
public:
    // As ShapePrinter.
    PrintedWords(PrintedPages* pages, SObject& clip, const IntRect& area, double scale)
        : m_pages(pages)
        , m_clip(clip)
        , m_area(area)
        , m_scale(scale)
    {
    }

    void AddHidden(SObject& text); // a field, a static text or a line; for searching and copying
    void AddVisible(SObject& field, const ColorTransformData& colors);

private:
    struct Word;
    void Add(Word& word, char16_t unit, const IntRect& place); // twips around the clip
    void Flush(Word& word);
    void AddField(SObject& field, const ColorTransformData* colors); // null: hidden
    void AddStaticText(SObject& text);
    void AddTextLine(SObject& text);

    PrintedPages* const m_pages;
    SObject& m_clip;
    const IntRect m_area;
    const double m_scale;
};
