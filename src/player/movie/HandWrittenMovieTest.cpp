// The movie maker and SParser could misread a layout in the same way. These movies
// were written byte by byte.

#include "display/ShapeParser.h"
#include "player/VmHostHooks.h"
#include "player/input/PlayerInput.h"
#include "player/script/ScriptTargets.h"
#include "player/script/ToyInterpreter.h"
#include "tools/testkit/TestPlayer.h"

#include "display/Curve.h"

#include <gtest/gtest.h>

namespace {

using Movie = std::vector<uint8_t>;

// A red square of 200 twips, placed, moved and removed by the oldest tags.
const Movie kSquare = {
    'F', 'W', 'S', 5,                                     // version 5
    87, 0, 0, 0,                                          // bytes in all
    0x78, 0x00, 0x05, 0x5f, 0x00, 0x00, 0x0f, 0xa0, 0x00, // 15-bit fields: 0, 11000, 0, 8000
    0x00, 0x0c, 3, 0,                                     // 12.0 frames a second, 3 frames
    0x43, 0x02, 0x20, 0x40, 0x60,                         // 9 SetBackgroundColor, 3 bytes
    0x9a, 0x00,                                           // 2 DefineShape, 26 bytes
    1, 0,                                                 //   character 1
    0x48, 0x01, 0x90, 0x00, 0x64, 0x00,                   //   9-bit fields: 0, 200, 0, 200
    1, 0x00, 0xff, 0x00, 0x00,                            //   one fill: solid, red
    0,                                                    //   no lines
    0x10,                                                 //   fill numbers have 1 bit, line numbers none
    0x13, 0xb8, 0xc8, 0xdd, 0x64, 0x6e, 0x4e, 0x37, 0x67, 0x00, 0x00,
    // 0 00100 1           fill 1 becomes style 1
    // 11 0111 0 0 +200    right, 9 bits
    // 11 0111 0 1 +200    down
    // 11 0111 0 0 -200    left
    // 11 0111 0 1 -200    up
    // 0 00000             the end
    0x08, 0x01,             // 4 PlaceObject, 8 bytes
    1, 0, 7, 0,             //   character 1 at depth 7
    0x14, 0xc8, 0x32, 0x00, //   no scale, no rotation, 10-bit fields: 400, 400
    0x40, 0x00,             // 1 ShowFrame
    0x87, 0x06,             // 26 PlaceObject2, 7 bytes
    0x05, 7, 0,             //   move, with a matrix; depth 7
    0x16, 0xc8, 0x0c, 0x80, //   11-bit fields: 800, 400
    0x40, 0x00,             // 1 ShowFrame
    0x44, 0x01, 1, 0, 7, 0, // 5 RemoveObject: character 1, depth 7
    0x40, 0x00,             // 1 ShowFrame
    0x00, 0x00,             // 0 End
};

TEST(HandWrittenMovie, ASquareMoves)
{
    TestPlayer player;
    ScriptPlayer* movie = player.Load(kSquare);
    EXPECT_EQ(kSquare[4], kSquare.size());
    EXPECT_EQ(movie->frameRate, 12);
    EXPECT_EQ(movie->totalFrames, 3);
    EXPECT_EQ(movie->frameSize.xmax, 11000);
    EXPECT_EQ(movie->frameSize.ymax, 8000);
    EXPECT_EQ(player->mainDisplay->backgroundColor, 0xff204060u);
    const char* frames[] = { "7:1@400,400", "7:1@800,400", "" };
    for (const char* frame : frames) {
        player.RunFrames(1);
        EXPECT_EQ(player.Children(), frame);
    }

    const CharacterDef* square = movie->FindCharacter(1);
    EXPECT_EQ(square->bounds.xmax, 200);
    player.RunFrames(1);
    SObject* node = movie->node->firstChild;
    ShapeParser shape(player.player, node, square->tagData, 6, square->tagLength, Matrix2D());
    shape.extendedCounts = false;
    ASSERT_TRUE(shape.GetStyles());
    shape.ReadStyleBits();
    std::string outline;
    Curve curve, mapped;
    for (int change; (change = shape.GetEdge(curve, mapped)) != ShapeParser::kEnd;) {
        if (change == ShapeParser::kEdge)
            outline += std::to_string(curve.x1) + "," + std::to_string(curve.y1) + " ";
        else
            EXPECT_EQ(change, ShapeParser::kFill1);
    }
    EXPECT_EQ(outline, "200,0 200,200 0,200 0,0 ");
    EXPECT_EQ(shape.fill1, 1);
}

// A clip with two frames, a name, colours and a handler.
const Movie kClip = {
    'F', 'W', 'S', 6, 106, 0, 0, 0, 0x40, 0x03, 0x20, 0x03, 0x20, // 8-bit fields: 0, 100, 0, 100
    0x80, 0x0c, 1, 0,                                             // 12.5 frames a second, 1 frame
    0xcf, 0x09,                                                   // 39 DefineSprite, 15 bytes
    5, 0, 2, 0,                                                   //   character 5, 2 frames
    0xc3, 0x0a, 'a', 'b', 0,                                      //   43 FrameLabel "ab", 3 bytes
    0x40, 0x00,                                                   //   1 ShowFrame
    0x40, 0x00,                                                   //   1 ShowFrame
    0x00, 0x00,                                                   //   0 End
    0x06, 0x0e,                                                   // 56 ExportAssets, 6 bytes
    1, 0, 5, 0, 'x', 0,                                           //   character 5 is "x"
    0xbf, 0x06, 54, 0, 0, 0,                                      // 26 PlaceObject2, the long header
    0xbe, 3, 0, //   character, matrix, colours, ratio, name, handlers; depth 3
    5, 0, 0xc5, 0x00, 0x00, 0x80, 0x00, 0x1f, 0x63, 0xc0,
    // 1 10001 0.5, 0.5    scale, 17 bits
    // 0                   no rotation
    // 00111 -20, 60       7 bits
    0xe9, 0x00, 0x40, 0x10, 0x02, 0x00, 0x10, 0x00, 0x00, 0x00, 0x00,
    // 1 1 1010            offsets and multipliers, 10 bits
    // 256, 256, 256, 128  multipliers: red, green, blue, alpha
    // 16, 0, 0, 0         offsets
    0x34, 0x12,             //   ratio
    'n', 0,                 //   name
    0, 0,                   //   handlers: reserved
    0x01, 0x00, 0x00, 0x00, //   all events: load
    0x01, 0x00, 0x00, 0x00, //   load:
    8, 0, 0, 0,             //     8 bytes
    0x96, 3, 0, 0, 'h', 0,  //     Push "h"
    0x26,                   //     Trace
    0x00,                   //     the end
    0, 0, 0, 0,             //   no more handlers
    0x40, 0x00,             // 1 ShowFrame
    0x00, 0x00,             // 0 End
};

TEST(HandWrittenMovie, AClipHasAllThatAPlacementSays)
{
    ToyInterpreter scripts;
    TestPlayer player(&scripts);
    scripts.player = player.player;
    ScriptPlayer* movie = player.Load(kClip);
    EXPECT_EQ(kClip[4], kClip.size());
    EXPECT_EQ(movie->frameRate, 12.5);
    player.RunFrames(1);
    EXPECT_EQ(scripts.Traces(), "h");

    const SObject* clip = movie->node->firstChild;
    ASSERT_NE(clip, nullptr);
    EXPECT_EQ(clip->depth, 3);
    EXPECT_EQ(clip->character, movie->FindExportedCharacter("x"));
    EXPECT_EQ(clip->matrix.Fixed()->a, 0x8000);
    EXPECT_EQ(clip->matrix.tx, -20);
    EXPECT_EQ(clip->matrix.ty, 60);
    EXPECT_EQ(clip->props->ratio, 0x1234);
    const ColorTransformData& colors = clip->props->colorTransform;
    EXPECT_EQ(colors.rMul, 256);
    EXPECT_EQ(colors.aMul, 128);
    EXPECT_EQ(colors.rAdd, 16);
    EXPECT_EQ(player->targets.FindTarget(movie, "/n"), clip->scriptThread);
    EXPECT_EQ(ScriptThread::Of(clip)->totalFrames, 2);
    EXPECT_EQ(ScriptThread::Of(clip)->FindFrameLabel("AB", 0, false), 0);
}

// A button that shows nothing and traces when the pointer comes and when it is
// pressed.
// clang-format off
const Movie kButton = {
    'F', 'W', 'S', 7, 63, 0, 0, 0, 0x40, 0x03, 0x20, 0x03, 0x20, 0x00, 0x0c, 1, 0,
    0xa0, 0x08,             // 34 DefineButton2, 32 bytes
    2, 0,                   //   character 2
    0,                      //   no menu
    3, 0,                   //   actions begin 3 bytes from here
    0,                      //   no records
    12, 0,                  //   the next actions begin 12 bytes from here
    0x01, 0x00,             //   idle to over:
    0x96, 3, 0, 0, 'o', 0,  //     Push "o"
    0x26, 0x00,             //     Trace, the end
    0, 0,                   //   the last actions
    0x04, 0x00,             //   over to down:
    0x96, 4, 0, 0, 'd', 'n', 0, // Push "dn"
    0x26, 0x00,             //     Trace, the end
    0x00,                   //   (one byte to spare)
    0x86, 0x06,             // 26 PlaceObject2, 6 bytes
    0x06, 1, 0, 2, 0, 0x00, //   character 2 at depth 1, matrix: 00 and 0-bit fields
    0x40, 0x00, 0x00, 0x00,
};
// clang-format on

TEST(HandWrittenMovie, AButtonRunsItsConditions)
{
    ToyInterpreter scripts;
    TestPlayer player(&scripts);
    scripts.player = player.player;
    const ScriptPlayer* movie = player.Load(kButton);
    EXPECT_EQ(kButton[4], kButton.size());
    player.RunFrames(1);
    SObject* button = movie->node->firstChild;
    ASSERT_NE(button, nullptr);
    for (const bool down : { false, true }) {
        player->input.UpdateButton(button, down);
        player.RunFrames(1);
    }
    EXPECT_EQ(scripts.Traces(), "o dn");
}

// SL3 content: attributes first, then code, classes, scenes and labels.
// clang-format off
const Movie kClasses = {
    'F', 'W', 'S', 10, 58, 0, 0, 0, 0x40, 0x03, 0x20, 0x03, 0x20, 0x00, 0x0c, 1, 0,
    0x44, 0x11, 0x08, 0, 0, 0,        // 69 FileAttributes: SL3
    0x88, 0x15,                       // 86 scenes and labels, 8 bytes
    1, 0, 's', 0,                     //   one scene: from frame 0, "s"
    1, 0, 'l', 0,                     //   one label: at frame 0, "l"
    0x88, 0x14,                       // 82 DoABC2, 8 bytes
    1, 0, 0, 0, 'n', 0,               //   its scripts wait; name "n"
    0x10, 0x2e,                       //   the block
    0x09, 0x13,                       // 76 SymbolClass, 9 bytes
    1, 0, 0, 0, 'M', 'a', 'i', 'n', 0, //  class Main is the movie's own
    0x40, 0x00, 0x00, 0x00,
};
// clang-format on

TEST(HandWrittenMovie, ClassesAreLinked)
{
    struct Host : VmHostHooks {
        void runAbcBlock(const uint8_t* bytes, int length, ScriptThread*, bool initialise) override
        {
            log += std::to_string(length) + ":" + std::to_string(bytes[0]) + (initialise ? " now " : " later ");
        }
        bool linkSymbolClass(ScriptThread*, CharacterDef* character, const char* name) override
        {
            log += std::string(character ? "symbol " : "movie ") + name;
            return true;
        }
        std::string log;
    } host;
    TestPlayer player(nullptr, &host);
    const ScriptPlayer* movie = player.Load(kClasses);
    EXPECT_EQ(kClasses[4], kClasses.size());
    EXPECT_EQ(host.log, "2:16 later movie Main");
    ASSERT_EQ(movie->sceneCount, 1);
    EXPECT_STREQ(movie->scenes[0].name, "s");
    ASSERT_EQ(movie->labelCount, 1);
    EXPECT_STREQ(movie->labels[0].name, "l");
}

// Their outlines are read without a node that could keep the fills.
TEST(HandWrittenMovie, GlyphsHaveNoStylesOfTheirOwn)
{
    TestPlayer player;
    constexpr uint8_t kNewStyles = 0x40;
    const uint8_t outline[] = { 0x11, kNewStyles, 0, 1, 20, 0, 255, 0, 0, 0x11, 0 };
    ShapeParser glyph(player.player, nullptr, outline, 0, sizeof outline, Matrix2D());
    glyph.SetFill(nullptr);
    glyph.ReadStyleBits();
    Curve edge, unused;
    EXPECT_EQ(glyph.GetEdge(edge, unused), ShapeParser::kEnd);
    EXPECT_TRUE(glyph.IsUnsafe());
}

} // namespace
