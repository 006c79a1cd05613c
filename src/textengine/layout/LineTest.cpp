/*
 * Tests how paragraphs are broken into lines, and how these are filled, aligned at tabs,
 * hyphenated and told as programs. The fixture Lines shapes a text with Paragraph, which leaves
 * the paragraph's end in m_end; tests hand that to tle_create_line and mostly look at the result
 * through Walk, which builds the line's program and sorts its events. WidthOf shapes a paragraph
 * too and overwrites m_end, so widths are measured before the paragraph whose end is still needed.
 * The visual order is tested apart from the fixture, against a slower way to get the same answer.
 */
#include "textengine/layout/Line.h"
#include "textengine/layout/LineProgram.h"
#include "textengine/layout/Locale.h"
#include "textengine/layout/TextFixture.h"
#include "textengine/layout/VisualOrder.h"

#include <algorithm>
#include <numeric>
#include <random>

namespace {

constexpr int32_t kPixel = kTleOne;
constexpr int32_t kSize = 20 * kPixel;

class Lines : public TextFixture {
public:
    // m_justifier is still null here, so the first exchange hands null to tle_free_object.
    Lines() { SetJustifier(tle_create_space_justifier(&m_allocator, &m_status, tle_locale_lookup("en", 2))); }
    ~Lines() override { tle_free_object(m_justifier); }

    // Takes ownership of the justifier and frees the one before. Lines keep their natural width
    // afterwards; a test that wants them filled sets lineJustification once this has run.
    void SetJustifier(tle_justifier* justifier)
    {
        tle_free_object(std::exchange(m_justifier, justifier));
        m_justifier->lineJustification = kUnjustified;
    }

    // Analysed, with its breaks, and shaped.
    Buffer Paragraph(const std::u16string& text, int level = 0, int textIndex = 0)
    {
        tle_font* const font = OpenFont("/usr/share/fonts/truetype/noto/NotoSans-Regular.ttf");
        Buffer buffer = MakeBuffer(text, font, kSize, level, textIndex);
        tle_analyze(buffer.get(), 0, buffer->Count());
        tle_find_breaks(buffer.get(), 0, buffer->Count(), m_justifier);
        tle_resolve_auto_rotation(buffer.get(), 0, buffer->Count(), 0, 0);
        // Shaping answers an end of its own, and the line functions are given that one rather than
        // the count from before.
        m_end = tle_shape(buffer.get(), 0, buffer->Count(), m_engine, 0);
        EXPECT_EQ(buffer->status, 0u);
        return buffer;
    }
    int32_t WidthOf(const std::u16string& text)
    {
        const Buffer buffer = Paragraph(text);
        return tle_content_width(buffer.get(), 0, buffer->Count());
    }

    // What lies on each line, hanging spaces included.
    std::vector<std::u16string> Break(const std::u16string& text, int32_t width, tle_line_host* host = nullptr)
    {
        const Buffer buffer = Paragraph(text);
        std::vector<std::u16string> lines;
        // Each call answers the paragraph's end anew, and the loop goes by the latest.
        for (int start = 0; start < m_end;) {
            tle_line line;
            m_end = tle_create_line(buffer.get(), start, m_end, width, true, m_justifier, host, line);
            EXPECT_EQ(buffer->status, 0u);
            // Without this, a line that takes nothing would leave start where it is and the loop
            // would not end.
            if (line.end <= start) {
                ADD_FAILURE() << "an empty line";
                break;
            }
            // Lines are counted in places of the buffer, the text in characters, so both ends are
            // translated. The last line asks for the item at the paragraph's end, which must
            // therefore be readable. For "one two   three" a first line from 0 to 10 gives "one
            // two" and its three spaces.
            const int from = tle_index_of((*buffer)[start].index);
            const int to = tle_index_of((*buffer)[line.end].index);
            lines.push_back(text.substr(size_t(from), size_t(to - from)));
            start = line.end;
        }
        return lines;
    }

    struct Program {
        std::vector<tle_line_event> glyphs;
        std::vector<tle_line_event> atoms;
    };
    // Keeps the atoms and glyphs in the order they are told, and drops graphics and groups.
    struct Program Walk(const tle_buffer& buffer, const tle_line& line, int start = 0)
    {
        struct Program program;
        tle_line_program* built
            = tle_build_line_program(const_cast<tle_buffer*>(&buffer), start, line.contentEnd, line.end, {});
        EXPECT_TRUE(built);
        tle_line_walker walker(*built);
        for (tle_line_event event; walker.Next(event);) {
            if (event.kind == tle_line_event::kAtomEvent)
                program.atoms.push_back(event);
            else if (event.kind == tle_line_event::kGlyphEvent)
                program.glyphs.push_back(event);
        }
        // The kept events are copies whose fonts belong to others. An event of a group would point
        // into what is freed here.
        tle_free_line_program(built);
        return program;
    }

    tle_justifier* m_justifier = nullptr;
    int m_end = 0; // of the paragraph
};

using Texts = std::vector<std::u16string>;

TEST_F(Lines, BreakWhereTheyMay)
{
    EXPECT_EQ(Break(u"one two three", kUnlimitedWidth), (Texts { u"one two three" }));
    // Spaces hang past a line that is just wide enough.
    const int32_t width = WidthOf(u"one two");
    // The width fits "one two" exactly, so all three spaces lie beyond it and still belong to the
    // first line.
    EXPECT_EQ(Break(u"one two   three", width), (Texts { u"one two   ", u"three" }));
    // One unit less and "two" moves down, though its own spaces may hang again.
    EXPECT_EQ(Break(u"one two   three", width - 1), (Texts { u"one ", u"two   ", u"three" }));
    // U+2028 ends a line whatever the width, and counts to the line that it ends.
    EXPECT_EQ(Break(u"one\u2028two", kUnlimitedWidth), (Texts { u"one\u2028", u"two" }));
    // A word that no line holds is cut.
    const Texts cut = Break(u"aaaaaaaaaa b", WidthOf(u"aaaa"));
    ASSERT_GE(cut.size(), 2u);
    EXPECT_EQ(cut[0], u"aaaa");
    // No letter fits into one unit, yet every line takes one, or breaking would get nowhere.
    EXPECT_EQ(Break(u"ab", 1), (Texts { u"a", u"b" }));
}

TEST_F(Lines, FillTheirWidth)
{
    m_justifier->lineJustification = kAllButLast;
    const std::u16string text = u"one two three four";
    // Four pixels are too few for "four", so the first line ends after "three" and has just these
    // four to fill.
    const int32_t width = WidthOf(u"one two three") + 4 * kPixel;
    const Buffer buffer = Paragraph(text);
    tle_line line;
    m_end = tle_create_line(buffer.get(), 0, m_end, width, false, m_justifier, nullptr, line);
    EXPECT_EQ(line.width, width);
    // The space after "three" hangs and isn't counted.
    EXPECT_EQ(line.naturalWidth, width - 4 * kPixel);
    const auto first = Walk(*buffer, line);
    ASSERT_FALSE(first.atoms.empty());
    // Finds the atom of the last letter, at index 12. The hanging space has index 13, which the
    // second condition keeps from winning; its right side would lie past the width.
    const auto last = std::max_element(first.atoms.begin(), first.atoms.end(),
        [](const auto& a, const auto& b) { return a.leftIndex < b.leftIndex && b.leftIndex < 13; });
    EXPECT_NEAR(last->right, width, 4);

    // The second line starts from the first one's end and uses the paragraph's end that the first
    // call answered.
    const int start = line.end;
    m_end = tle_create_line(buffer.get(), start, m_end, width, false, m_justifier, nullptr, line);
    EXPECT_EQ(line.width, line.naturalWidth) << "the last line";
}

TEST_F(Lines, StopAtTabs)
{
    struct Host : tle_line_host {
        bool HasTabs() override { return true; }
        bool FindTab(int32_t width, tle_tab_stop& out) override
        {
            out.position = 200 * kPixel;
            out.kind = kind;
            // There is a single stop, at 200 pixels; a line that has already reached it finds
            // none.
            return width < out.position;
        }
        bool IsDecimal(int textIndex, const void*) override { return text[size_t(textIndex)] == u'.'; }
        tle_tab_stop::Kind kind;
        std::u16string text = u"a\t12.5 b";
    } host;
    const struct {
        tle_tab_stop::Kind kind;
        std::u16string before; // the stop, of what follows the tab
        double share;
    } cases[] = {
        { tle_tab_stop::kStart, u"", 0 },
        { tle_tab_stop::kEnd, u"12.5 b", 1 },
        { tle_tab_stop::kCentre, u"12.5 b", 0.5 },
        { tle_tab_stop::kDecimal, u"12", 1 },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(int(c.kind));
        host.kind = c.kind;
        // The part of the text that lies left of the stop. Were "12.5 b" 60 pixels wide, centring
        // would shift it by 30, and the digit 1 would begin at 170. An empty text isn't measured.
        const int32_t shift = c.before.empty() ? 0 : int32_t(WidthOf(c.before) * c.share);
        // The middle of the point stands at the stop, not its left side.
        const int32_t halfPoint = c.kind == tle_tab_stop::kDecimal ? WidthOf(u".") / 2 : 0;
        const Buffer buffer = Paragraph(host.text);
        tle_line line;
        m_end = tle_create_line(buffer.get(), 0, m_end, 400 * kPixel, false, m_justifier, &host, line);
        EXPECT_TRUE(line.hasTabs);
        EXPECT_EQ(line.end, m_end);
        const auto program = Walk(*buffer, line);
        // Index 2 is the digit 1, the first character behind the tab.
        const auto one = std::find_if(
            program.atoms.begin(), program.atoms.end(), [](const auto& atom) { return atom.leftIndex == 2; });
        ASSERT_NE(one, program.atoms.end());
        EXPECT_NEAR(one->x, 200 * kPixel - shift - halfPoint, 8);
    }
}

// The fraction lies next to the tab then.
TEST_F(Lines, NumbersMeetAtTheirPointsFromTheRightToo)
{
    struct Host : tle_line_host {
        bool HasTabs() override { return true; }
        bool FindTab(int32_t width, tle_tab_stop& out) override
        {
            out.position = 200 * kPixel;
            out.kind = tle_tab_stop::kDecimal;
            return width < out.position;
        }
        bool IsDecimal(int textIndex, const void*) override { return text[size_t(textIndex)] == u'.'; }
        std::u16string text;
    } host;
    // Both numbers have six characters, but one or four digits lie between the point and the tab,
    // so a stop that took the wrong side of the number would show.
    for (const char16_t* const number : { u"1234.5", u"1.2345" }) {
        host.text = std::u16string(u"\u05d0\t") + number;
        const Buffer buffer = Paragraph(host.text, 1);
        tle_line line;
        m_end = tle_create_line(buffer.get(), 0, m_end, 400 * kPixel, false, m_justifier, &host, line);
        const auto program = Walk(*buffer, line);
        const int point = int(host.text.find(u'.'));
        const auto found = std::find_if(
            program.atoms.begin(), program.atoms.end(), [&](const auto& atom) { return atom.leftIndex == point; });
        ASSERT_NE(found, program.atoms.end());
        // Stops are counted from the line's right edge here, so the distance goes from there to
        // the middle of the point.
        EXPECT_NEAR(program.atoms.back().right - (found->x + found->right) / 2, 200 * kPixel, 8) << host.text.length();
    }
}

TEST_F(Lines, AreReadFromTheRightToo)
{
    // Two Latin letters in a Hebrew line.
    const Buffer buffer = Paragraph(u"\u05d0\u05d1 ab \u05d2", 1);
    tle_line line;
    m_end = tle_create_line(buffer.get(), 0, m_end, kUnlimitedWidth, false, m_justifier, nullptr, line);
    const auto program = Walk(*buffer, line);
    std::vector<std::pair<int, int>> sides;
    for (const tle_line_event& atom : program.atoms)
        sides.emplace_back(atom.leftIndex, atom.rightIndex);
    // Hebrew atoms run down and Latin ones up. The indexes jump where the direction changes, from
    // 5 to 3 before the "a", while the places below still meet.
    const std::vector<std::pair<int, int>> expected
        = { { 7, 6 }, { 6, 5 }, { 3, 4 }, { 4, 5 }, { 3, 2 }, { 2, 1 }, { 1, 0 } };
    EXPECT_EQ(sides, expected);
    for (size_t i = 1; i < program.atoms.size(); i++)
        EXPECT_EQ(program.atoms[i].x, program.atoms[i - 1].right);
}

// The places of pieces from left to right, by turning around all of each level and above.
std::vector<int> TurnAround(const std::vector<uint8_t>& levels)
{
    std::vector<int> order(levels.size());
    std::iota(order.begin(), order.end(), 0);
    // Goes from the highest level down, since inner runs must be turned before those around them.
    // Levels 0, 1, 2, 2 give 0, 1, 3, 2 after level 2 and 0, 2, 3, 1 after level 1.
    for (int level = 63; level > 0; level--) {
        // Levels belong to pieces, not to places, as the order has already changed.
        const auto isLower = [&](int piece) { return levels[size_t(piece)] < level; };
        // When no piece is left, both searches answer the end, the empty range is turned and the
        // loop stops.
        for (auto start = order.begin(); start != order.end();) {
            start = std::find_if_not(start, order.end(), isLower);
            const auto end = std::find_if(start, order.end(), isLower);
            std::reverse(start, end);
            start = end;
        }
    }
    return order;
}

TEST(VisualOrder, TellsWhoStandsBesideANewPiece)
{
    // A fixed seed, so that a failure comes again.
    std::mt19937 random(1);
    for (int i = 0; i < 300; i++) {
        tle_visual_order order;
        std::vector<uint8_t> levels;
        // Between one and six different levels, starting from 0; with one, nothing is turned.
        const uint32_t kinds = 1 + random() % 6;
        for (int piece = 0; piece < 30; piece++) {
            levels.push_back(uint8_t(random() % kinds));
            const auto found = order.Append(piece, levels.back());
            // Worked out anew for all pieces so far, because Append tells the neighbours at that
            // moment and a later piece may come between. -1 stands for the edge.
            const std::vector<int> all = TurnAround(levels);
            const size_t at = size_t(std::find(all.begin(), all.end(), piece) - all.begin());
            ASSERT_EQ(found.left, at > 0 ? all[at - 1] : -1) << testing::PrintToString(levels);
            ASSERT_EQ(found.right, at + 1 < all.size() ? all[at + 1] : -1) << testing::PrintToString(levels);
        }
    }
}

TEST_F(Lines, AreAsWideAsTheyMeasure)
{
    // Spaced letters of both directions, of several sizes, with a mark on one of them
    const std::u16string text = u"ab \u05d0\u05d1\u05b8\u05d2 12 \u05d3c\u0301d";
    for (const int level : { 0, 1 }) {
        const Buffer buffer = Paragraph(text, level);
        buffer->hasTracking = true;
        for (int i = 0; i < buffer->Count(); i++) {
            // Set after shaping, in uneven fractions that differ from letter to letter and from
            // left to right, so neighbours share gaps of many sizes.
            tle_buffer_set(buffer.get(), i, &tle_attrs::trackingLeft, i % 3 * kTleOne / 5);
            tle_buffer_set(buffer.get(), i, &tle_attrs::trackingRight, i % 4 * kTleOne / 7);
        }
        tle_line line;
        m_end = tle_create_line(buffer.get(), 0, m_end, kUnlimitedWidth, false, m_justifier, nullptr, line);
        const auto program = Walk(*buffer, line);
        // Fifteen characters, but both marks share the atom of their letter.
        ASSERT_EQ(program.atoms.size(), 13u);
        EXPECT_EQ(program.atoms.front().x, 0);
        EXPECT_NEAR(program.atoms.back().right, line.naturalWidth, 2);
        // Every value set is below half a pixel, and fifteen characters with two sides each stay
        // below fifteen. To grow by more than forty, tracking must count in shares of the font
        // size.
        EXPECT_GT(line.naturalWidth, WidthOf(text) + 2 * kSize);
        for (size_t i = 1; i < program.atoms.size(); i++)
            EXPECT_EQ(program.atoms[i].x, program.atoms[i - 1].right);
    }
}

TEST_F(Lines, PartWordsByHyphens)
{
    struct Host : tle_line_host {
        explicit Host(Lines& lines)
            : lines(lines)
        {
        }
        int NextHyphen(int after, int end) override
        {
            // An "after" of -1 wraps to 0 and searches from the beginning.
            const size_t at = text.find(u'\u00ad', size_t(after) + 1);
            return at != std::u16string::npos && int(at) < end ? int(at) : -1;
        }
        // Answers a shaped copy of the range with a visible hyphen in place of the soft one, and
        // the caller owns it. The hyphen is an index of the whole text, hence the subtraction;
        // start goes along as the copy's text index.
        tle_buffer* Hyphenate(tle_status*, int start, int hyphen, int end) override
        {
            std::u16string part = text.substr(size_t(start), size_t(end - start));
            part[size_t(hyphen - start)] = u'-';
            return lines.Paragraph(part, 0, start).release();
        }
        Lines& lines;
        std::u16string text = u"so co\u00adoperative";
    } host(*this);
    const int32_t width = WidthOf(u"so co-") + kPixel;
    const Buffer buffer = Paragraph(host.text);
    // Kept apart, because Hyphenate calls Paragraph and so overwrites m_end.
    const int paragraphEnd = m_end;
    tle_line line;
    const int end = tle_create_line(buffer.get(), 0, paragraphEnd, width, true, m_justifier, &host, line);
    EXPECT_EQ(buffer->status, 0u);
    EXPECT_TRUE(line.isHyphenated);
    // The soft hyphen has index 5, and the next line begins behind it.
    EXPECT_EQ(line.end, 6);
    EXPECT_NEAR(line.naturalWidth, WidthOf(u"so co-"), 8);
    // So is a word that stands alone, rather than cut anywhere.
    host.text = u"co\u00adoperative";
    // Six letters would fit if the word were cut, but the hyphen after two is preferred.
    const int32_t narrow = WidthOf(u"cooper");
    const Buffer alone = Paragraph(host.text);
    tle_create_line(alone.get(), 0, m_end, narrow, true, m_justifier, &host, line);
    EXPECT_TRUE(line.isHyphenated);
    EXPECT_EQ(line.end, 3);
    // The host looks into this text by index, so it has to match the buffer used next.
    host.text = u"so co\u00adoperative";

    // A wider line takes the hyphenation back.
    tle_create_line(buffer.get(), 0, end, kUnlimitedWidth, true, m_justifier, &host, line);
    // The call began with the end answered for the hyphenated paragraph, and the old end is back.
    EXPECT_EQ(line.end, paragraphEnd);
    EXPECT_FALSE(line.isHyphenated);
}

// Functions that walk through them call themselves for each.
TEST_F(Lines, HoldGroupsInGroupsToALimit)
{
    const Buffer buffer = Paragraph(u"a");
    for (int i = 0; i < 100; i++)
        tle_buffer_make_group(buffer.get(), 0, 1);
    EXPECT_EQ(buffer->status, 0u);
    // A hundred groups around the same item are accepted, one more is refused.
    tle_buffer_make_group(buffer.get(), 0, 1);
    EXPECT_EQ(tle_kind_of(buffer->status), kTleBadArgument);
}

TEST_F(Lines, OutliveTheEndOfMemory)
{
    const std::u16string text = u"one (two) fi\u0301\u05d0\u05d1 three\tfour \u0915\u094d\u0937";
    m_justifier->lineJustification = kAllButLast;
    WidthOf(text); // the font's tables are there
    bool isDone = false;
    // Runs everything again with one more allocation allowed each time, so that each is the first
    // to fail once, until a run gets through. The bound ends the loop if none does.
    for (int left = 0; !isDone && left < 3000; left++) {
        m_allocator.left = left;
        tle_status status = 0;
        // Made by hand, since Paragraph expects success.
        Buffer buffer(tle_create_buffer(&m_allocator, &status, 0));
        if (buffer) {
            tle_buffer_append_text(buffer.get(), text.data(), 0, int(text.size()), 0);
            for (int i = 0; i < buffer->Count(); i++) {
                (*buffer)[i].font = OpenFont("/usr/share/fonts/truetype/noto/NotoSans-Regular.ttf");
                (*buffer)[i].fontSize = kSize;
            }
            // Failures aren't looked at between the steps, so each step must also bear a buffer
            // that has already failed.
            tle_analyze(buffer.get(), 0, buffer->Count());
            tle_find_breaks(buffer.get(), 0, buffer->Count(), m_justifier);
            tle_resolve_auto_rotation(buffer.get(), 0, buffer->Count(), 0, 0);
            const int end = tle_shape(buffer.get(), 0, buffer->Count(), m_engine, 0);
            tle_line line;
            tle_create_line(buffer.get(), 0, end, 100 * kPixel, true, m_justifier, nullptr, line);
            if (!buffer->status) {
                tle_line_program* program = tle_build_line_program(buffer.get(), 0, line.contentEnd, line.end, {});
                // Building may still run out of memory and answer null; then the next round tries
                // again.
                isDone = program;
                tle_free_line_program(program);
            } else {
                EXPECT_EQ(tle_kind_of(buffer->status), kTleNoMemory) << left;
            }
        } else {
            EXPECT_EQ(tle_kind_of(status), kTleNoMemory);
        }
    }
    // Lifts the limit for what follows.
    m_allocator.left = -1;
    EXPECT_TRUE(isDone);
}

} // namespace
