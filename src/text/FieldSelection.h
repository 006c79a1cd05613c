#pragma once

#include "text/ParagraphFormat.h"
#include "text/TextFormatRecord.h"
#include "text/TextRange.h"

#include <cstdint>

class RichEdit;

// What is selected in a field, and its caret, which stands at the selection's end.
class FieldSelection {
public:
    // Where a wrapped line ends, the next one begins: one index, but two places for the caret.
    struct CaretPlace {
        CaretPlace(int index, bool endsLine = false)
            : index(index)
            , endsLine(endsLine)
        {
        }
        int index;
        bool endsLine;
    };
    enum class Step { left, right, wordLeft, wordRight, up, down, lineStart, lineEnd, pageUp, pageDown };

    explicit FieldSelection(RichEdit& field)
        : m_field(field)
    {
    }

    const TextRange& Get() const { return m_shown; }
    bool IsEmpty() const { return m_shown.IsEmpty(); }
    void Set(int start, int end);                   // clamped; new text looks like that at the caret
    void SetBoth(TextRange shown, TextRange saved); // clamped; nothing else happens
    void Move(int start, int end);                  // clamped
    void MoveBehindTyped(int index);
    void Collapse() { Move(0, 0); }
    void Clamp(); // the text is shorter

    // What a field without the keyboard remembers.
    const TextRange& GetSaved() const { return m_saved; }
    void Save() { m_saved = m_shown; }
    void Restore();
    void Hide(); // unless it is always shown

    // ---- The caret

    void SetCaret(CaretPlace place, bool extends);
    void StepCaret(Step step, bool extends);
    void KeepAtLineEnd(CaretPlace place); // after the selection has ended there
    int CaretLine() const;                // that it is seen in
    CaretPlace PlaceOnLine(int line, int column) const;
    bool StandsBehindTyped(int index) const { return m_followsTyping && index == m_shown.end; }
    void ScrollIntoView();

    // ---- The format of new text, which the caret takes from the text around it

    void TakeFormat();
    void ForgetFormat() { m_hasFormat = false; }
    void RestoreDefaultFormat();

private:
    struct Way { // by what is seen
        bool toRight;
        bool isWord = false;
    };

    CaretPlace LineEnd(int line) const;
    int PlaceBeside(int line, int64_t x, int index, Way way);
    int CaretBeside(int index, Way way); // in text with directions
    int EdgeTowards(bool toRight);
    bool BeginsFromRight() const;
    bool BeginsWord(int index) const;

    RichEdit& m_field;
    TextRange m_shown;
    TextRange m_saved;
    bool m_followsTyping = false; // the caret stands behind the letter before it
    bool m_endsLine = false;      // the caret stands at a line's end, not where the next one begins
    bool m_hasFormat = false;
    TextFormatRecord m_defaultFormat; // before the caret's was taken
    ParagraphFormat m_defaultParaFormat;
};
