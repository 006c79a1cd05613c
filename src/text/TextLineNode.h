#pragma once

#include "display/SObject.h"
#include "memory/PlainArray.h"
#include "memory/TracedPointer.h"

#include <string_view>

class ScriptPlayer;
struct TextPicture;
struct tle_line_program;

// The display node of one line of the text engine. The pictures in the line are its
// children, which scripts place.
class TextLineNode final : public SObject {
public:
    static TextLineNode* Create(DisplayHooks* player); // null when memory fails
    explicit TextLineNode(DisplayHooks* player)
        : SObject(player)
    {
    }
    ~TextLineNode() override;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    // Takes the program; null: an empty line. turns: quarters, of the whole line.
    // Rectangles in twips: the line's box and what its glyphs may cover.
    void SetLine(tle_line_program* program, int turns, const IntRect& box, const IntRect& ink);
    // What the line says; textStart: where that begins in the text that the program knows.
    void SetText(const char16_t* text, int length, int textStart);
    const tle_line_program* GetLine() const { return m_program; }
    int GetTurns() const { return m_turns; }

    TracedList<ScriptPlayer> movies; // whose fonts the line uses

    // ---- For callers that read the line instead of drawing it

    struct Word {
        int start; // in the text
        int end;
        IntRect place;           // twips
        bool isBackward = false; // written from right to left
    };
    const PlainArray<char16_t>& GetText() const { return m_text; } // without pictures and ends of lines
    PlainArray<Word> GetWords() const;                             // in the order of the text

    // The characters of an atom, which the line's program knows by their places in the text.
    std::u16string_view TextOf(int leftIndex, int rightIndex) const;
    void KeepPicture(TextPicture* picture); // as long as the cached fills, which show it

    // ---- SObject

    IntRect GetCharacterBounds(Strokes strokes) override;
    IntRect GetTextLineBounds() override { return m_box; }
    void BuildRenderEdges(DrawTransform& transform, const Scale9Mapping* scale9, EdgeForm form) override;

private:
    void DropPictures();

    tle_line_program* m_program = nullptr;
    int m_turns = 0;
    IntRect m_box;
    IntRect m_ink;
    PlainArray<char16_t> m_text;
    int m_textStart = 0;
    TextPicture* m_pictures = nullptr;
};
