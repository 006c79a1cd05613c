#include "platform/desktop/FontFaces.h"

#include "FontWithLetter.h"
#include "platform/desktop/Fonts.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <tuple>
#include <utility>

FT_Library FreeType()
{
    static const FT_Library library = [] {
        FT_Library made = nullptr;
        return FT_Init_FreeType(&made) == 0 ? made : nullptr;
    }();
    return library;
}

FontFace::FontFace(const FontFile& file)
    : m_file(file)
{
    if (!FreeType() || FT_New_Face(FreeType(), file.path.c_str(), file.index, &m_face) != 0)
        m_face = nullptr;
    else if (!m_face->charmap)
        FT_Select_Charmap(m_face, FT_ENCODING_MS_SYMBOL);
}

FontFace::~FontFace()
{
    hb_font_destroy(m_shaper);
    FT_Done_Face(m_face);
}

FT_UInt FontFace::GlyphOf(char32_t character) const
{
    constexpr char32_t kSigns = 0xf000; // which fonts such as Wingdings show in place of letters
    const FT_UInt glyph = FT_Get_Char_Index(m_face, character);
    const bool hasSigns = m_face->charmap && m_face->charmap->encoding == FT_ENCODING_MS_SYMBOL;
    return glyph || !hasSigns ? glyph : FT_Get_Char_Index(m_face, kSigns + character);
}

hb_font_t* FontFace::Shaper(int emHeight)
{
    if (!m_shaper) {
        // The file is in memory already, and may not open a second time.
        const FT_Stream stream = m_face->stream;
        hb_blob_t* const blob = stream && stream->base ? hb_blob_create(reinterpret_cast<const char*>(stream->base),
                                    unsigned(stream->size), HB_MEMORY_MODE_READONLY, nullptr, nullptr)
                                                       : hb_blob_create_from_file(m_file.path.c_str());
        hb_face_t* const face = hb_face_create(blob, unsigned(m_file.index));
        m_shaper = hb_font_create(face);
        hb_face_destroy(face);
        hb_blob_destroy(blob);
    }
    hb_font_set_scale(m_shaper, emHeight * 64, emHeight * 64);
    return m_shaper;
}

static std::shared_ptr<FontFace> OpenFile(const FontFile& file)
{
    static auto* const opened = new std::map<std::pair<std::string, int>, std::weak_ptr<FontFace>>;
    std::weak_ptr<FontFace>& known = (*opened)[{ file.path, file.index }];
    std::shared_ptr<FontFace> face = known.lock();
    if (!face) {
        face = std::make_shared<FontFace>(file);
        known = face;
    }
    return face->IsOpen() ? face : nullptr;
}

// To look for a file takes longer than to draw a line of text, and content may have a font of
// its own for every letter.
std::shared_ptr<FontFace> OpenFontFace(const LOGFONTW& font, char32_t character)
{
    constexpr size_t kMostAnswers = 4096;
    using Question = std::tuple<std::u16string, LONG, BYTE, BYTE, char32_t>;
    static auto* const answers = new std::map<Question, std::shared_ptr<FontFace>>;

    const auto nameEnd = std::find(font.lfFaceName, std::end(font.lfFaceName), u'\0');
    Question question({ font.lfFaceName, nameEnd }, font.lfWeight, font.lfItalic, font.lfPitchAndFamily, character);
    if (const auto found = answers->find(question); found != answers->end())
        return found->second;
    const std::optional<FontFile> file = FindFontFile(font, character);
    std::shared_ptr<FontFace> face = file ? OpenFile(*file) : nullptr;
    if (file && !face) // too many files may be open now
        return nullptr;
    if (answers->size() >= kMostAnswers)
        answers->clear();
    answers->emplace(std::move(question), face);
    return face;
}

std::u16string FamilyWith(const LOGFONTW& font, char32_t character)
{
    std::lock_guard hold(TextLock());
    const std::shared_ptr<FontFace> face = OpenFontFace(font, character);
    return face ? face->Family() : std::u16string();
}
