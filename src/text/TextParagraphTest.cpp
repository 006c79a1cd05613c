/*
 * Runs paragraphs through the engine with real fonts and checks their line breaks, glyphs, atoms,
 * pixels and written form. A test makes a paragraph with Paragraph, fills it with Add, closes it
 * with Shape and then asks for Lines or for a program from Build. Draw goes on from there: it
 * hangs the program into a small stage and measures the dark pixels. The fonts come from the
 * machine, so the results depend on what is installed there.
 */
#include "text/TextParagraph.h"
#include "display/CharacterDef.h"
#include "display/ShownMovie.h"
#include "player/movie/PlaceInfo.h"
#include "text/LayoutDump.h"
#include "text/LineAtoms.h"
#include "text/TextEngineHost.h"
#include "text/TextLineNode.h"
#include "text/TextServices.h"
#include "textengine/font/FontSet.h"
#include "textengine/layout/LineProgram.h"
#include "textengine/layout/Locale.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <optional>

namespace {

constexpr int kFont = 5;

// A stage with a font for the text engine in its movie.
class Paragraphs : public testing::Test {
protected:
    // The movie gets its tags before ShownMovie is made from it. The font tag holds the number, a
    // flag byte whose 4 says that font data follows, the name and then the bare file.
    Paragraphs()
    {
        std::ifstream file("/usr/share/fonts/opentype/urw-base35/NimbusRoman-Regular.otf", std::ios::binary);
        const std::vector<uint8_t> data(std::istreambuf_iterator<char>(file), {});
        EXPECT_FALSE(data.empty());
        TagWriter font;
        font.U16(kFont).U8(4).Text("Roman");
        font.bytes.insert(font.bytes.end(), data.begin(), data.end());
        m_movie.Tag(91, font.bytes);
        m_movie.ShowFrame();
        m_shown.emplace(m_movie);
        (*m_shown)->text = &m_services;
        m_host = &TextEngineHost::Of(*(*m_shown)->globals, nullptr);
    }
    ~Paragraphs() override
    {
        // The paragraph goes first because its buffer comes from the host's allocator, and the
        // host goes last. The reference to the globals is taken while m_shown still holds the
        // player, and is used after that has gone.
        m_paragraph.reset();
        CoreGlobals& globals = *(*m_shown)->globals;
        m_shown.reset();
        TextEngineHost::Destroy(globals);
    }

    tle_font* EmbeddedFont()
    {
        CharacterDef* const character = (*m_shown)->RootMovie()->FindCharacter(kFont);
        return character ? static_cast<tle_font*>(character->GetEngineFont()) : nullptr;
    }
    // Looked up by name among the host's fonts, unlike the embedded one, so the tests cover both
    // kinds.
    tle_font* SystemFont()
    {
        tle_status status = 0;
        const std::u16string name = u"Liberation Serif";
        return tle_find_font(&status, m_host->Fonts(), { name.data(), int32_t(name.size()) });
    }
    // Making a new paragraph destroys the one before. m_text stays as it was, so a test that wants
    // Lines of a second paragraph has to clear it, as Draw does.
    TextParagraph& Paragraph() { return m_paragraph.emplace(m_host->Engine(), m_host->Allocator(), 0); }
    // m_text follows the paragraph's own text, so that Lines can cut it by the same places.
    // AddGraphic takes a place that is not copied here, which would shift the lines behind it.
    void Add(const std::u16string& text, const EngineFormat& format)
    {
        m_paragraph->AddText(text.data(), int(text.size()), format, format);
        m_text += text;
    }
    void Shape(const EngineFormat& format)
    {
        tle_status status = 0;
        m_paragraph->Finish(format);
        // The paragraph takes the justifier and frees it, so nothing is freed here. True for
        // linear scaling means a resolution of 0.
        m_paragraph->Shape(
            tle_create_space_justifier(m_host->Allocator(), &status, tle_locale_lookup("en", 2)), 0, true);
        EXPECT_EQ(m_paragraph->Status(), 0u);
    }
    std::vector<std::u16string> Lines(int32_t width)
    {
        std::vector<std::u16string> lines;
        TextParagraph::Line line;
        // Each line starts at the text end of the one before. BreakLine answers false at the end
        // of the text and on errors alike, so the status is checked afterwards.
        for (int at = 0; m_paragraph->BreakLine(at, width, true, 0, line); at = line.textEnd)
            lines.push_back(m_text.substr(size_t(at), size_t(line.textEnd - at)));
        EXPECT_EQ(m_paragraph->Status(), 0u);
        return lines;
    }
    // The caller owns the program: it frees it or hands it to a node, as Draw does.
    tle_line_program* Build(int textStart, int32_t width)
    {
        TextParagraph::Line line;
        EXPECT_TRUE(m_paragraph->BreakLine(textStart, width, true, 0, line));
        return m_paragraph->Build(line, m_paragraph->Measure(line.start, line.end, kRoman, false, nullptr, 0));
    }

    // What is inked of a text whose line stands 10 pixels from the left and 50 from the top.
    IntRect Draw(const std::u16string& text, tle_font* font, int settings, int lightest = 128)
    {
        EngineFormat format;
        format.font = font;
        format.fontSize = 40 * kTleOne;
        format.renderSettings = uint16_t(settings);
        Paragraph();
        m_text.clear();
        Add(text, format);
        Shape(format);
        CorePlayer* const player = m_shown->player;
        PlaceInfo place;
        place.flags = PlaceInfo::kByScript | PlaceInfo::kNotLinked | PlaceInfo::kOwnsDefinition;
        // The definition is not deleted here; kOwnsDefinition leaves it to the node.
        place.definition = new CharacterDef(player->RootMovie(), kIdTextLine, kKindTextLine, kTagPlayerMade);
        auto* const node = static_cast<TextLineNode*>(CreateDisplayObject(*player, nullptr, place));
        Matrix2D matrix;
        // In twips, 20 to the pixel: 200 is 10 pixels and 1000 is 50.
        MatrixSetTranslation(200, 1000, matrix, player);
        node->SetMatrix(matrix);
        tle_line_program* line = Build(0, kUnlimitedWidth);
        LineExtent extent;
        MeasureLine(*line, 0, extent);
        // The node takes the program, so it is not freed here. The extent of the glyphs serves as
        // both the line's box and its ink.
        node->SetLine(line, 0, extent.glyphs, extent.glyphs);
        node->SetText(text.data(), int(text.size()), 0);
        m_shown->Root()->LinkChild(node, nullptr);
        m_shown->Display().InvalidateStage();
        m_shown->Update();
        // Starts inside out, so the first dark pixel sets all four sides. If nothing is drawn,
        // xmin stays 1000 and the checks on the left edge fail.
        IntRect ink = { 1000, -1, 1000, -1 };
        for (int y = 0; y < SmallMovie::kHeight; y++) {
            for (int x = 0; x < SmallMovie::kWidth; x++) {
                // Only the lowest byte of a pixel counts. With the usual limit of 128 a faint edge
                // of 200 is left out; with 240 it is ink.
                if (int(m_shown->picture.At(x, y) & 0xff) <= lightest)
                    ink = { std::min(ink.xmin, x), std::max(ink.xmax, x), std::min(ink.ymin, y),
                        std::max(ink.ymax, y) };
            }
        }
        // The node is taken off the stage before it is released, so the next Draw starts without
        // it.
        m_shown->Root()->UnlinkChild(node);
        node->Release();
        return ink;
    }

    TextServices m_services; // outlives the player
    SmallMovie m_movie;
    // Optional, as it can only be made once the movie has its tags, and must go before the host
    // does.
    std::optional<ShownMovie> m_shown;
    TextEngineHost* m_host;
    std::optional<TextParagraph> m_paragraph;
    std::u16string m_text;
};

// One pixel is kTleOne in the engine's numbers; everything else keeps its default.
EngineFormat FormatOf(tle_font* font, int pixels)
{
    EngineFormat format;
    format.font = font;
    format.fontSize = pixels * kTleOne;
    return format;
}

TEST_F(Paragraphs, AreBrokenAgainAtOtherWidths)
{
    ASSERT_TRUE(EmbeddedFont());
    const EngineFormat format = FormatOf(EmbeddedFont(), 20);
    Paragraph();
    // The soft hyphen is at place 10, and "operative" begins at 11.
    Add(u"one two co\u00adoperative four", format);
    Shape(format);
    const std::vector<std::u16string> wide = Lines(kUnlimitedWidth);
    ASSERT_EQ(wide.size(), 1u);
    const std::vector<std::u16string> narrow = Lines(100 * kTleOne);
    // The first line keeps its soft hyphen, because Lines cuts the original text and not the "-"
    // that is shown. The space behind "operative" belongs to the line it ends.
    const std::vector<std::u16string> expected = { u"one two co\u00ad", u"operative ", u"four" };
    EXPECT_EQ(narrow, expected);
    // The hyphen put in for the narrow lines must not remain, or the wide line would differ from
    // the first one.
    EXPECT_EQ(Lines(kUnlimitedWidth), wide);
}

// A font that has a sign where fonts of signs have those of "A", and nothing else.
std::vector<uint8_t> FontOfSigns(std::vector<uint8_t> font, int glyph)
{
    // Numbers in the font file are big-endian, so the highest byte is read first; put writes 16
    // bits in the same order.
    const auto number = [&](size_t at, int bytes) {
        size_t value = 0;
        for (int i = 0; i < bytes; i++)
            value = value << 8 | font[at + size_t(i)];
        return value;
    };
    const auto put = [&](size_t at, std::initializer_list<int> values) {
        for (int value : values) {
            font[at++] = uint8_t(value >> 8);
            font[at++] = uint8_t(value);
        }
    };
    // The table records follow a header of 12 bytes and take 16 bytes each, with the table's
    // offset at byte 8. The search counts on the font having a "cmap".
    size_t record = 12;
    while (number(record, 4) != tle_tag("cmap"))
        record += 16;
    const size_t map = number(record + 8, 4);
    // The offset takes two of the values, 0 and 12: the header has 4 bytes and its only record has
    // 8, so the subtable starts at 12.
    put(map, { 0, 1, 3, 0, 0, 12 });               // one table, for signs
    // Format 6 with a length of 12 bytes, which are these six values. The first code is 0xf041,
    // which is 0xf000 + 0x41, the place for "A". The old table is overwritten, so no other table
    // moves.
    put(map + 12, { 6, 12, 0, 0xf041, 1, glyph }); // a run of one
    return font;
}

TEST_F(Paragraphs, TakeLettersForSigns)
{
    constexpr int kSign = 20;
    std::ifstream file("/usr/share/fonts/opentype/urw-base35/NimbusRoman-Regular.otf", std::ios::binary);
    const std::vector<uint8_t> data = FontOfSigns({ std::istreambuf_iterator<char>(file), {} }, kSign);
    tle_status status = 0;
    tle_font_source* const source
        = tle_create_memory_source(m_host->Allocator(), &status, data.data(), uint32_t(data.size()), nullptr);
    tle_font* const font = tle_create_font(m_host->Allocator(), &status, source, nullptr);
    ASSERT_TRUE(font);
    for (bool maps : { false, true }) {
        // Set before Shape, because Finish is what maps the letters.
        Paragraph().mapsSymbols = maps;
        Add(u"A", FormatOf(font, 20));
        Shape(FormatOf(font, 20));
        tle_line_program* const line = Build(0, kUnlimitedWidth);
        ASSERT_TRUE(line);
        tle_line_walker walker(*line);
        tle_line_event event;
        while (walker.Next(event) && event.kind != tle_line_event::kGlyphEvent) { }
        // Both ways are checked: with mapping "A" must give glyph 20 of this font, and without it
        // must not, since the font knows only 0xf041.
        EXPECT_EQ(event.font == font && event.glyph == kSign, maps);
        tle_free_line_program(line);
    }
    // The paragraph's elements point to the font, and the font was made from the source, so they
    // go in this order.
    m_paragraph.reset();
    tle_free_font(font);
    tle_free_source(source);
}

TEST_F(Paragraphs, TellTheirAtoms)
{
    EngineFormat format = FormatOf(EmbeddedFont(), 20);
    Paragraph();
    Add(u"ab", format);
    m_paragraph->AddGraphic(7, 30 * kTleOne, 40 * kTleOne, 0, format, format);
    // Taken behind the graphic, so the group holds "c" and "d" only.
    const int start = m_paragraph->Count();
    Add(u"cd", format);
    m_paragraph->Group(start, 3, kRoman);
    Add(u"e", format);
    Shape(format);
    tle_line_program* line = Build(0, kUnlimitedWidth);
    ASSERT_TRUE(line);
    LineExtent extent;
    MeasureLine(*line, 0, extent);
    // The places are a 0, b 1, the graphic 2, c 3, d 4 and e 5. The letters in the group count one
    // by one, so there are 6 atoms and not 5.
    EXPECT_EQ(extent.atomCount, 6);
    EXPECT_EQ(extent.fonts.Count(), 1);
    ASSERT_EQ(extent.graphics.Count(), 1);
    EXPECT_EQ(extent.graphics[0].number, 7u);

    const LineAtom graphic = FindAtom(*line, 0, AtomSearch::byIndex, 2);
    EXPECT_EQ(graphic.graphic, 7);
    EXPECT_EQ(graphic.right - graphic.left, 30 * kTleOne);
    const LineAtom c = FindAtom(*line, 0, AtomSearch::atText, 3);
    const LineAtom d = FindAtom(*line, 0, AtomSearch::atText, 4);
    EXPECT_EQ(c.index, 3);
    EXPECT_EQ(c.rotation, 3);
    EXPECT_EQ(c.bottom, d.top) << "turned to the right, text runs down";
    EXPECT_EQ(FindAtom(*line, 0, AtomSearch::atPoint, (d.left + d.right) / 2, (d.top + d.bottom) / 2).index, d.index);
    // Place 6 is behind the last letter, where no atom is found.
    EXPECT_EQ(FindAtom(*line, 0, AtomSearch::atText, 6).index, -1);
    tle_free_line_program(line);
}

TEST_F(Paragraphs, AreDrawn)
{
    for (tle_font* font : { EmbeddedFont(), SystemFont() }) {
        ASSERT_TRUE(font);
        for (const int settings : { 0, 1, 0x100 }) { // plain, hinted, as shapes
            SCOPED_TRACE(testing::Message() << tle_font_is_device(font) << ' ' << settings);
            // Both letters stand on the line, from 10 pixels on, with capitals' height.
            const IntRect ink = Draw(u"HI", font, settings);
            // The baseline is at 50, so the last inked row is 49. Capitals of about 0.66 of 40
            // pixels are some 26 high, which puts the top near 23.
            EXPECT_NEAR(ink.xmin, 10, 2);
            EXPECT_NEAR(ink.ymax, 49, 1);
            EXPECT_NEAR(ink.ymin, 23, 2);
            EXPECT_NEAR(ink.xmax, 51, 4);
        }
    }
}

// Fonts of coloured pictures have no outlines.
TEST_F(Paragraphs, HaveEmoji)
{
    // The second text is three people joined by zero-width joiners, which has to become a single
    // picture. Side by side they would run far beyond 70, as one alone is more than 20 wide and
    // starts near 10.
    for (const char16_t* const text : { u"\U0001F44D", u"\U0001F468\u200d\U0001F469\u200d\U0001F467" }) {
        const IntRect ink = Draw(text, SystemFont(), 0, 240); // in light shades, too
        EXPECT_GT(ink.Width(), 20);
        EXPECT_GT(ink.Height(), 20);
        EXPECT_GE(ink.xmin, 9);
        EXPECT_LE(ink.xmax, 70) << "a family is one picture";
        // The pictures may reach below the baseline at 50, but by no more than 12 pixels.
        EXPECT_LE(ink.ymax, 62);
    }
}

TEST_F(Paragraphs, AreWrittenDown)
{
    const EngineFormat format = FormatOf(EmbeddedFont(), 12);
    Paragraph();
    Add(u"a", format);
    Shape(format);
    tle_line_program* line = Build(0, kUnlimitedWidth);
    LayoutDumpWriter writer(m_host->Fonts(), nullptr, nullptr);
    // The engine's one is 2048: 3072 is written as 1.5, and -1024 as a descent of 0.5 without its
    // sign.
    writer.DumpLine(*line, 3072, -1024, 0);
    const std::string text = writer.Text().Text();
    // Found at 0 means that the dump begins like this. The text stops before the glyph's number,
    // which depends on the font file.
    EXPECT_EQ(text.find("<line ascent='1.50000000000' descent='0.50000000000' rotation='0'>\n  <elements>\n"
                        "    <glyph isEmbedded='y' fontName='Roman' isBold='n' isItalic='n' gid='"),
        0u)
        << text;
    EXPECT_NE(text.find(" pointSize='12.00000000000' x='0.00000000000' y='0.00000000000' rotation='0' "
                        "color='#FF000000'/>\n  </elements>\n  <clusters>\n    <cluster xLeft='0.00000000000'"),
        std::string::npos)
        << text;
    tle_free_line_program(line);
}

} // namespace
