#include "display/GlyphTables.h"
#include "display/ShownMovie.h"
#include "player/NodeTree.h"
#include "player/movie/PlaceInfo.h"
#include "swf/SParser.h"
#include "tools/testkit/Fuzz.h"

#include <memory>
#include <vector>

// Definitions made of anything at all: each is placed, measured, painted and hit.

namespace {

// A movie that has something to refer to: 1 a font, 2 a shape, 3 a sprite, 4 a bitmap.
class Stage {
public:
    static Stage& Get()
    {
        // What was defined stays until its movie goes.
        static std::unique_ptr<Stage> stage;
        if (!stage || stage->m_tags.size() > 500) {
            stage.reset();
            stage = std::make_unique<Stage>();
        }
        return *stage;
    }

    Stage()
        : m_movie(MakeMovie())
        , m_shown(m_movie)
    {
    }

    // The first byte chooses the tag; the others are its body behind the id.
    void Try(std::initializer_list<int> codes, const uint8_t* data, size_t size)
    {
        if (size == 0)
            return;
        const int id = 100 + int(m_tags.size());
        std::vector<uint8_t>& tag = m_tags.emplace_back();
        tag.reserve(size + 1);
        tag = { uint8_t(id), uint8_t(id >> 8) };
        tag.insert(tag.end(), data + 1, data + size);
        SParser reader;
        reader.Attach(tag.data(), 0, int(tag.size()));
        ScriptPlayer* movie = m_shown->RootMovie();
        movie->DispatchTag(reader, codes.begin()[data[0] % codes.size()], ScriptThread::Pass::definition);
        if (CharacterDef* character = movie->FindCharacter(uint16_t(id)))
            Use(*character, data[0]);
        m_shown->SetPlayerAbortStatus(false);
    }

private:
    static SmallMovie MakeMovie()
    {
        SmallMovie movie(8);
        ShapeMaker block;
        block.Fill(block.Solid(0)).Rectangle(0, -500, 500, 500);
        movie.Font("Font", { { 'a', 500, block }, { 'b', 500, block } });
        const int square = movie.Square(500, 0xff0000);
        TimelineMaker inner(8);
        inner.Place(square, 1).ShowFrame();
        movie.Sprite(inner);
        movie.Bitmap(2, 2, {});
        movie.ShowFrame();
        return movie;
    }

    void Use(CharacterDef& character, int variant)
    {
        if (character.kind == kKindFont) {
            const GlyphTables tables(&character);
            for (int glyph = -1; glyph <= character.font.glyphCount; glyph++) {
                IntRect box;
                tables.Character(glyph);
                tables.ShapeOffset(glyph);
                tables.GetBox(glyph, box);
            }
            return;
        }
        PlaceInfo place;
        place.flags = PlaceInfo::kHasCharacter | PlaceInfo::kHasMatrix | PlaceInfo::kHasRatio;
        place.characterId = character.characterId;
        place.depth = 1;
        place.ratio = uint16_t(variant * 257);
        place.matrix.SetTerms(FixedTerms { variant & 0x40 ? 0x8000 : 0x10000, variant & 0x20 ? 0x4000 : 0 });
        CreateDisplayObject(*m_shown.player, m_shown.Root(), place);
        if (SObject* node = m_shown.Child(1)) {
            m_shown.Update();
            for (int y = 0; y < SmallMovie::kHeight; y += 30)
                m_shown.Hit(40, y);
            node->GetStageBounds(variant & 1 ? Strokes::without : Strokes::with);
            ReadText(*node);
            m_shown->tree.RemoveFromParent(node, true);
        }
        m_shown.Update();
    }

    static void ReadText(SObject& node)
    {
        char16_t* text;
        bool newLineSeen;
        if (node.GetStaticTextChars(0, INT32_MAX, u"\n", text, newLineSeen))
            FixedFree(text);
        int32_t distance = INT32_MAX;
        node.FindStaticGlyphNear(0, 100, 100, &distance, nullptr);
    }

    std::vector<std::vector<uint8_t>> m_tags; // outlive the definitions
    SmallMovie m_movie;
    ShownMovie m_shown;
};

} // namespace

FUZZ_TARGET(Shape)
{
    Stage::Get().Try({ 2, 22, 32, 83 }, data, size);
}

FUZZ_TARGET(MorphShape)
{
    Stage::Get().Try({ 46, 84 }, data, size);
}

FUZZ_TARGET(Button)
{
    Stage::Get().Try({ 7, 34 }, data, size);
}

FUZZ_TARGET(StaticText)
{
    Stage::Get().Try({ 11, 33 }, data, size);
}

FUZZ_TARGET(Font)
{
    Stage::Get().Try({ 10, 48, 75 }, data, size);
}
