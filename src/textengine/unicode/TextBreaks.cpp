#include "textengine/unicode/TextBreaks.h"

// ---- Lines

// Rows: the class before, columns: the class behind, both in the order of tle_line_class.
// 0 no break, 1 a break, 2 only with spaces between, 3 only without.
static constexpr int kColumns = 28;
static constexpr char kPairs[] =    //
    "0000000000000000000000000000"  // OP
    "1022000022111122110201111110"  // CL
    "0022200022222222220202222220"  // QU
    "2022200022222222220202222220"  // GL
    "1022200011111122110201111110"  // NS
    "1022200011111122110201111110"  // EX
    "1022200011211122110201111110"  // SY
    "1022200011221122110201111110"  // IS
    "2022200011222122110202222210"  // PR
    "2022200011221122110201111110"  // PO
    "1022200022221222110201111110"  // NU
    "1022200011221222110201111110"  // AL
    "1022200012111222110201111110"  // ID
    "1022200011111222110201111110"  // IN
    "1021200011211122110201111110"  // HY
    "1021200011111122110201111110"  // BA
    "2022200022222222220202222210"  // BB
    "1022200011111122100201111110"  // B2
    "1311133311111111110131111110"  // ZW
    "1022200011221222110201111110"  // CM
    "2022200022222222220202222220"  // WJ
    "1022200012111222110201112210"  // H2
    "1022200012111222110201111210"  // H3
    "1022200012111222110202222110"  // JL
    "1022200012111222110201112210"  // JV
    "1022200012111222110201111210"  // JT
    "1022100011111111110201111110"; // CB

static int LineClass(const tle_class_source& source, int position)
{
    const int lineClass = source.classOf(source.context, position);
    return lineClass >= kLineAI ? int(kLineAL) : lineClass;
}

int tle_line_break_next(int position, int end, const tle_class_source& source, tle_break_kind& kind)
{
    const auto endsParagraph
        = [](int lineClass) { return lineClass == kLineBK || lineClass == kLineLF || lineClass == kLineNL; };

    kind = kBreakRequired;
    if (position >= end)
        return end;
    int state = LineClass(source, position);
    if (endsParagraph(state))
        return position + 1;
    bool hasSpace = state == kLineSP;
    if (hasSpace)
        state = kLineWJ;
    for (int next = position + 1; next < end; next++) {
        const int lineClass = LineClass(source, next);
        if (state == kLineCR)
            return lineClass == kLineLF ? next + 1 : next;
        if (endsParagraph(lineClass))
            return next + 1;
        if (lineClass == kLineCR) {
            state = kLineCR;
            continue;
        }
        if (lineClass == kLineSP) {
            hasSpace = true;
            continue;
        }
        const char pair = kPairs[state * kColumns + lineClass];
        if (pair == '1' || pair == (hasSpace ? '2' : '3')) {
            kind = kBreakAllowed;
            return next;
        }
        if (lineClass != kLineCM || hasSpace) {
            state = lineClass;
            hasSpace = false;
        }
    }
    return end;
}

// ---- Words

// By state and word-break class: the next state, with kRemember when the word may end
// here; or where it ends.
static constexpr int kEndsHere = 18;
static constexpr int kEndsEarlier = 19; // where it was remembered
static constexpr int kRemember = 0x80;
static constexpr int kStart = 13;

static constexpr uint8_t kStates[18][13] = {
    { 0, 0, 2, 3, 18, 18, 6, 18, 18, 18, 0, 18, 18 },
    { 18, 1, 18, 18, 18, 18, 18, 18, 18, 18, 1, 18, 18 },
    { 0, 2, 2, 18, 18, 18, 18, 18, 18, 18, 2, 18, 18 },
    { 0, 3, 18, 3, 142, 18, 6, 18, 18, 18, 3, 143, 18 },
    { 18, 4, 18, 18, 18, 18, 18, 18, 18, 18, 4, 18, 18 },
    { 18, 5, 18, 18, 18, 18, 18, 18, 18, 18, 5, 18, 18 },
    { 0, 6, 18, 3, 18, 144, 6, 18, 18, 18, 6, 145, 18 },
    { 18, 7, 18, 18, 18, 18, 18, 18, 18, 18, 7, 18, 18 },
    { 18, 18, 18, 18, 18, 18, 18, 18, 18, 9, 18, 18, 18 },
    { 18, 18, 18, 18, 18, 18, 18, 18, 18, 18, 18, 18, 18 },
    { 18, 1, 18, 18, 18, 18, 18, 18, 18, 18, 10, 18, 18 },
    { 18, 11, 18, 18, 18, 18, 18, 18, 18, 18, 11, 18, 18 },
    { 18, 18, 18, 18, 18, 18, 18, 18, 18, 18, 18, 18, 18 },
    { 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12 },
    { 19, 14, 19, 3, 19, 19, 19, 19, 19, 19, 14, 19, 19 },
    { 19, 15, 19, 3, 19, 19, 19, 19, 19, 19, 15, 19, 19 },
    { 19, 16, 19, 19, 19, 19, 6, 19, 19, 19, 16, 19, 19 },
    { 19, 17, 19, 19, 19, 19, 6, 19, 19, 19, 17, 19, 19 },
};

int tle_word_next_boundary(int position, int end, const tle_class_source& source)
{
    int state = kStart;
    int remembered = position;
    for (int i = position; i < end; i++) {
        const int entry = kStates[state][source.classOf(source.context, i)];
        if (entry == kEndsEarlier)
            return remembered;
        if (entry == kEndsHere)
            return i;
        if (entry & kRemember)
            remembered = i;
        state = entry & ~kRemember;
    }
    return state > kStart ? remembered : end;
}
