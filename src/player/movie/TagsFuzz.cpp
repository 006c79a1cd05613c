// Movies made tag by tag: each tag is whole, and refers to others in every way that the format
// allows. Then a few bytes are bent.

#include "slvm1/UsedPlayer.h"
#include "tools/moviemaker/FilterMaker.h"
#include "tools/moviemaker/MovieMaker.h"
#include "tools/testkit/Fuzz.h"

#include <algorithm>

namespace {

class MovieWriter {
public:
    explicit MovieWriter(Dice& dice)
        : m_dice(dice)
        , m_movie(dice.Pick(kVersions), UsedPlayer::kWidth, UsedPlayer::kHeight)
        , m_characters(dice.Between(3, 16))
    {
    }

    Bytes Write()
    {
        const int frames = m_dice.Between(1, 4);
        for (int i = 0; i < frames; i++) {
            for (int j = 0; j <= m_characters / frames; j++) {
                Define();
                for (int more = m_dice.Below(3); more > 0; more--)
                    Amend(m_dice.Chance(50) ? m_movie.NextId() - 1 : Id());
            }
            Frame(m_movie);
        }
        return Bend(m_movie.Finish());
    }

private:
    static constexpr int kVersions[] = { 8, 8, 10, 9, 6, 5, 4, 7, 15 };

    int Id() { return m_dice.Between(1, m_characters + 2); } // one or two that don't exist
    int Place() { return (m_dice.Below(64) - 16) * 40; }
    uint32_t Color() { return m_dice.Word() << 16 | m_dice.Word(); }
    Bytes Anything(int most)
    {
        Bytes bytes(size_t(m_dice.Below(most)));
        std::ranges::generate(bytes, [this] { return m_dice.Byte(); });
        return bytes;
    }
    TwipsMatrix Matrix()
    {
        const auto part = [this](double usual) { return m_dice.Chance(70) ? usual : (m_dice.Below(64) - 32) / 8.0; };
        return { part(1), part(0), part(0), part(1), Place(), Place() };
    }

    // ---- Timelines

    ActionMaker Code()
    {
        ActionMaker code;
        for (int count = m_dice.Between(1, 3); count > 0; count--) {
            const char* const clip = m_dice.Chance(50) ? "c" : m_dice.Chance(50) ? "n" : "";
            switch (m_dice.Below(7)) {
            case 0:
            case 1:
                code.GotoFrame(m_dice.Below(8));
                break;
            case 2:
                code.Play();
                break;
            case 3:
                code.Push({ std::string("c"), std::string("n"), m_dice.Between(16384, 16389) })
                    .Code(kActionCloneSprite);
                break;
            case 4:
                code.Push(clip).Code(kActionRemoveSprite);
                break;
            case 5:
                code.Push(clip).Code(kActionSetTarget2);
                break;
            case 6:
                code.Push({ std::string(clip), m_dice.Below(20), m_dice.Below(300) }).Code(kActionSetProperty);
                break;
            }
        }
        return code;
    }

    Placement Placing()
    {
        Placement place;
        place.depth = m_dice.Between(1, 6);
        place.move = m_dice.Chance(35);
        if (!place.move || m_dice.Chance(50))
            place.character = Id();
        if (m_dice.Chance(70))
            place.matrix = Matrix();
        if (m_dice.Chance(20))
            place.color
                = ColorChange { { m_dice.Below(512), 256, 256, m_dice.Below(512) }, { 0, m_dice.Below(256), 0, 0 } };
        if (m_dice.Chance(30))
            place.ratio = m_dice.Below(65536);
        if (m_dice.Chance(30))
            place.name = m_dice.Chance(50) ? "c" : "n";
        if (m_dice.Chance(20))
            place.clipDepth = m_dice.Below(12);
        if (m_dice.Chance(20))
            place.blendMode = m_dice.Below(16);
        if (m_dice.Chance(20))
            place.cacheAsBitmap = m_dice.Chance(50);
        if (m_dice.Chance(10))
            place.visible = m_dice.Chance(50);
        if (m_dice.Chance(10))
            place.background = Color();
        if (m_dice.Chance(15))
            place.filters = FilterMaker().Blur(m_dice.Below(20), m_dice.Below(4)).Shadow({ .blur = 9 }).Finish();
        if (m_dice.Chance(20))
            place.clipActions.emplace_back(1u << m_dice.Below(19), Code());
        return place;
    }

    void Frame(TimelineMaker& timeline)
    {
        for (int count = m_dice.Below(7); count > 0; count--) {
            switch (m_dice.Below(14)) {
            case 0:
            case 1:
                timeline.Remove(m_dice.Between(1, 6));
                break;
            case 2:
                timeline.Actions(Code());
                break;
            case 3:
                timeline.StartSound(Id(), m_dice.Below(64));
                break;
            case 4:
                timeline.Tag(m_dice.Chance(50) ? kTagSoundStreamHead : kTagSoundStreamHead2,
                    TagWriter().U8(m_dice.Byte()).U8(m_dice.Byte()).U16(m_dice.Below(3000)).U16(0).bytes);
                break;
            case 5:
                timeline.Tag(kTagSoundStreamBlock, Anything(60));
                break;
            case 6:
                timeline.Tag(kTagPlaceObject3,
                    TagWriter().U8(m_dice.Byte()).U8(m_dice.Byte()).U16(m_dice.Between(1, 6)).Data(Anything(40)).bytes);
                break;
            case 7:
                timeline.PlaceOld(Id(), m_dice.Between(1, 6), Matrix());
                break;
            default:
                timeline.Place(Placing());
                break;
            }
        }
        timeline.ShowFrame();
    }

    // ---- Definitions

    ShapeMaker Shape(bool isGlyph)
    {
        ShapeMaker shape;
        int fills = shape.Solid(Color()), lines = 0;
        for (int count = isGlyph ? 0 : m_dice.Below(4); count > 0; count--) {
            switch (m_dice.Below(4)) {
            case 0:
                fills = shape.LinearGradient(
                    Matrix(), { { 0, Color() }, { 128, Color() }, { 255, Color() } }, m_dice.Below(3));
                break;
            case 1:
                fills = shape.RadialGradient(Matrix(), { { 0, Color() }, { 255, Color() } }, m_dice.Below(3));
                break;
            case 2:
                fills = shape.Bitmap(Id(), Matrix(), m_dice.Chance(50), m_dice.Chance(50));
                break;
            case 3:
                lines = shape.LineStyle(m_dice.Below(100), Color());
                break;
            }
        }
        m_dice.Chance(50) ? shape.FillLeft(m_dice.Between(1, fills)) : shape.Fill(m_dice.Between(1, fills));
        shape.Line(m_dice.Below(lines + 1));
        for (int count = m_dice.Between(1, 10); count > 0; count--) {
            switch (m_dice.Below(4)) {
            case 0:
                shape.MoveTo(Place(), Place());
                break;
            case 1:
                shape.CurveTo(Place(), Place(), Place(), Place());
                break;
            case 2:
                shape.Rectangle(Place(), Place(), 20 + m_dice.Below(60) * 20, 20 + m_dice.Below(60) * 20);
                break;
            default:
                shape.LineTo(Place(), Place());
                break;
            }
        }
        return shape;
    }

    void Define()
    {
        switch (m_dice.Below(16)) {
        case 0:
        case 1: {
            std::vector<ButtonRecord> records(size_t(m_dice.Between(1, 4)));
            std::ranges::generate(records, [this] {
                return ButtonRecord { m_dice.Between(1, 15), Id(), m_dice.Between(1, 5), Matrix() };
            });
            m_movie.Button(records, { { m_dice.Between(1, 511), Code() } }, m_dice.Chance(50));
            break;
        }
        case 2: {
            std::vector<FontGlyph> glyphs;
            for (int i = m_dice.Below(5); i > 0; i--)
                glyphs.push_back({ 'a' + int(glyphs.size()), m_dice.Below(1200), Shape(true) });
            m_movie.Font(m_dice.Chance(50) ? "F" : "G", glyphs, m_dice.Below(1500), m_dice.Below(500));
            break;
        }
        case 3:
            m_movie.StaticText({ 0, 2000, 0, 600 },
                { { Id(), m_dice.Between(100, 700), Color(), Place(), 300,
                    { { m_dice.Below(6), 200 }, { 1, Place() } } } });
            break;
        case 4:
        case 5: {
            constexpr int kHasFontColorLayoutText = 0x90; // which the other members stand for
            TextField field { .flags = int(m_dice.Word()) & ~kHasFontColorLayoutText, .font = Id() };
            field.text
                = m_dice.Chance(50) ? "<p>ab<img src=\"e\" width=\"9\" height=\"9\">c</p><img src=\"f\">" : "abc abc";
            field.height = m_dice.Between(100, 500);
            field.variable = m_dice.Chance(30) ? "v" : "";
            m_movie.EditText({ 0, 400 + m_dice.Below(100) * 20, 0, 200 + m_dice.Below(50) * 20 }, field);
            break;
        }
        case 6:
            m_movie.Bitmap(m_dice.Between(1, 6), m_dice.Between(1, 6), {}, m_dice.Chance(50));
            break;
        case 7:
            m_movie.Sound(m_dice.Byte(), m_dice.Below(5000), Anything(200));
            break;
        case 8:
            m_movie.Character(kTagDefineVideoStream,
                TagWriter().U16(m_dice.Below(6)).U16(16).U16(16).U8(m_dice.Below(16)).U8(m_dice.Between(2, 7)).bytes);
            break;
        case 9: {
            ShapeMaker ends[2];
            for (ShapeMaker& end : ends) {
                end.Fill(end.Solid(Color())).Line(end.LineStyle(m_dice.Between(1, 200), Color()));
                end.MoveTo(Place(), Place()).LineTo(Place(), Place()).LineTo(Place(), Place()).LineTo(Place(), Place());
            }
            m_movie.Morph(ends[0], ends[1]);
            break;
        }
        case 10:
        case 11:
            m_movie.Shape(Shape(false), m_dice.Between(1, 4));
            break;
        default: {
            TimelineMaker timeline(m_movie.version);
            for (int i = m_dice.Between(1, 4); i > 0; i--)
                Frame(timeline);
            m_movie.Sprite(timeline);
            break;
        }
        }
    }

    // What adds to a definition.
    void Amend(int id)
    {
        switch (m_dice.Below(8)) {
        case 0:
        case 1:
            m_movie.Export(id, m_dice.Chance(50) ? "e" : "f");
            break;
        case 2:
            m_movie.Tag(kTagDefineScalingGrid,
                TagWriter().U16(id).Rect({ Place(), Place() + 600, Place(), Place() + 600 }).bytes);
            break;
        case 3:
            m_movie.Tag(kTagDefineFontAlignZones, TagWriter().U16(id).U8(m_dice.Byte()).Data(Anything(60)).bytes);
            break;
        case 4:
            m_movie.Tag(kTagCSMTextSettings,
                TagWriter().U16(id).U8(m_dice.Byte()).Float(float(Place())).Float(float(Place())).U8(0).bytes);
            break;
        case 5:
            m_movie.Tag(kTagDefineButtonSound, TagWriter().U16(id).U16(Id()).Data(Anything(20)).bytes);
            break;
        case 6:
            m_movie.Tag(kTagVideoFrame, TagWriter().U16(id).U16(m_dice.Below(6)).Data(Anything(80)).bytes);
            break;
        case 7:
            m_movie.Tag(
                kTagDefineFontInfo2, TagWriter().U16(id).U8(1).U8('F').U8(m_dice.Byte()).Data(Anything(12)).bytes);
            break;
        }
    }

    // Behind the header, whose length counts.
    Bytes Bend(Bytes movie)
    {
        constexpr int kHeader = 21;
        for (int count = m_dice.Chance(60) ? 0 : m_dice.Between(1, 4); count > 0 && movie.size() > kHeader; count--)
            movie[size_t(m_dice.Between(kHeader, int(movie.size()) - 1))] = m_dice.Byte();
        return movie;
    }

    Dice& m_dice;
    MovieMaker m_movie;
    const int m_characters;
};

} // namespace

FUZZ_TARGET(Tags)
{
    Dice dice(data, size);
    const Bytes movie = MovieWriter(dice).Write();
    UsedPlayer player;
    ScriptPlayer* const root = player.Load(movie, dice.Chance(50) ? 0 : dice.Between(50, 1000));
    player.Use(dice, 3);
    for (const int frame : { dice.Below(6), 0 }) {
        root->GotoFrame(frame);
        player.Use(dice, 2);
    }
}
