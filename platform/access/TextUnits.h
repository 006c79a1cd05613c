#pragma once

#include <string>
#include <vector>

struct UBreakIterator;

enum class TextUnit { character, word, sentence, line, paragraph };

struct TextRangeOfUnit {
    int start, end; // in characters
};

// A text as programs take it apart that read it aloud.
class TextUnits {
public:
    // lines: where those begin that are seen; none: each paragraph is one
    TextUnits(const std::string& text, std::vector<int> lines);
    ~TextUnits();
    TextUnits(const TextUnits&) = delete;
    TextUnits& operator=(const TextUnits&) = delete;

    // From where the unit begins that holds the character to where the next begins, or with byEnds
    // from where the one before ends. beside: -1 for the unit in front of it, 1 for the one behind.
    TextRangeOfUnit Find(int at, TextUnit unit, bool byEnds, int beside);

private:
    bool IsBoundary(int at, TextUnit unit, bool byEnds);
    bool IsWordBoundary(int at, bool isEnd);
    bool IsBreak(int at, TextUnit unit); // as the language has them
    bool IsSpace(int at) const;

    std::u32string m_text;
    std::u16string m_units;
    std::vector<int> m_starts; // of the characters, in units
    std::vector<int> m_lines;
    UBreakIterator* m_words = nullptr;
    UBreakIterator* m_sentences = nullptr;
};
