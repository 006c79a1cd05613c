#pragma once

#include "swf/MovieTags.h"
#include "tools/moviemaker/ActionMaker.h"
#include "tools/moviemaker/ShapeMaker.h"
#include "tools/moviemaker/TagWriter.h"

#include <optional>
#include <string>
#include <utility>

// Writes movies in a few lines:
//
//   MovieMaker movie(8);
//   const int square = movie.Square(2000, 0xff0000);
//   movie.Place(square, 1, 400, 400).ShowFrame();
//   movie.Move(1, 800, 400).ShowFrame();
//   const Bytes file = movie.Finish();
//
// Lengths are in twips, frames are written one after another, and definitions answer
// the id of the new character.

// One placement with everything that it can say. What is not set is not written.
struct Placement {
    int depth = 1;
    std::optional<int> character;
    bool move = false; // change, or with a character replace, what stands at the depth
    std::optional<TwipsMatrix> matrix;
    std::optional<ColorChange> color;
    std::optional<int> ratio;
    std::string name;
    std::optional<int> clipDepth;
    std::string className;
    std::optional<int> blendMode;
    std::optional<bool> cacheAsBitmap;
    std::optional<bool> visible;
    std::optional<uint32_t> background;
    Bytes filters;                                             // a filter list
    std::vector<std::pair<uint32_t, ActionMaker>> clipActions; // event flags, code
};

// The tags of a timeline: of a movie or of a sprite.
class TimelineMaker {
public:
    explicit TimelineMaker(int swfVersion)
        : version(swfVersion)
    {
    }

    TimelineMaker& Place(int character, int depth, int x = 0, int y = 0, const char* name = "");
    TimelineMaker& Place(const Placement& placement);
    TimelineMaker& PlaceOld(int character, int depth, const TwipsMatrix& matrix); // PlaceObject
    TimelineMaker& Move(int depth, int x, int y);
    TimelineMaker& Remove(int depth);
    TimelineMaker& RemoveOld(int character, int depth);
    TimelineMaker& Label(const char* name);
    TimelineMaker& Actions(const ActionMaker& actions);
    TimelineMaker& StartSound(int sound, int flags = 0);
    TimelineMaker& ShowFrame();
    TimelineMaker& Tag(int code, const Bytes& body);

    TagWriter tags;
    int frames = 0;
    int version;
};

struct ButtonRecord {
    int states; // 1 up, 2 over, 4 down, 8 hit area
    int character;
    int depth;
    TwipsMatrix matrix;
};

struct ButtonAction {
    int conditions; // bit 0 idle to over, 1 over to idle, 2 over to down, 3 down to over ...
    ActionMaker actions;
};

// A glyph of a font with 1024 units to the em.
struct FontGlyph {
    int code;
    int advance;
    ShapeMaker outline; // with the one fill that glyphs have
};

// A record of a static text: glyphs by their number in the font, with advances in twips.
struct TextRun {
    int font; // 0: the one before, at its height
    int height;
    uint32_t color;
    int x;
    int y;
    std::vector<std::pair<int, int>> glyphs;
};

// A text field with all that its definition can say.
struct TextField {
    int flags = 0; // as in the file, without the bits that the other members stand for
    int font = 0;  // 0: none
    int height = 240;
    uint32_t color = 0xff000000;
    int align = 0; // 0 left, 1 right, 2 center, 3 justify
    int leftMargin = 0, rightMargin = 0, indent = 0, leading = 0;
    const char* variable = "";
    std::string text;
};

class MovieMaker : public TimelineMaker {
public:
    enum class Packing { none, zlib, lzma };

    explicit MovieMaker(int swfVersion, int widthPixels = 550, int heightPixels = 400, double frameRate = 12);

    // ---- Definitions

    int Shape(const ShapeMaker& shape, int generation = 3);
    int Square(int size, uint32_t rgb);                        // its corner at the origin
    int Morph(const ShapeMaker& start, const ShapeMaker& end); // with the same styles and edges
    int Sprite(const TimelineMaker& timeline);
    // 32-bit pixels 0xAARRGGBB, row by row.
    int Bitmap(int width, int height, const std::vector<uint32_t>& pixels, bool withAlpha = false);
    int BitmapJpeg(const Bytes& jpeg);
    int Button(
        const std::vector<ButtonRecord>& records, const std::vector<ButtonAction>& actions = {}, bool menu = false);
    int Sound(int format, int sampleCount, const Bytes& data);
    int Font(const char* name, const std::vector<FontGlyph>& glyphs, int ascent = 900, int descent = 200);
    int StaticText(const TwipsRect& bounds, const std::vector<TextRun>& runs);
    int EditText(const TwipsRect& bounds, const char* variable, const char* text);
    int EditText(const TwipsRect& bounds, const TextField& field);
    int BinaryData(const Bytes& data);
    int Character(int code, const Bytes& bodyWithoutId); // any other definition
    int NextId() const { return m_nextId; }

    // ---- The movie as a whole

    MovieMaker& Background(uint32_t rgb);
    MovieMaker& Attributes(uint32_t flags); // bit 0 network, bit 3 SL3 content; the first tag
    MovieMaker& Export(int character, const char* name);
    // The ids that stand for the library's exports, in the order of the names.
    std::vector<int> Import(const char* url, std::initializer_list<const char*> names);
    MovieMaker& InitActions(int sprite, const ActionMaker& actions);
    MovieMaker& Abc(const Bytes& block, bool deferred = false, const char* name = "");
    MovieMaker& SymbolClass(std::initializer_list<std::pair<int, const char*>> symbols);
    MovieMaker& ScenesAndLabels(
        const std::vector<std::pair<int, std::string>>& scenes, const std::vector<std::pair<int, std::string>>& labels);

    Bytes Finish(Packing packing = Packing::none); // with an End tag

private:
    int m_nextId = 1;
    int m_width;
    int m_height;
    double m_frameRate;
};

// Packs an uncompressed movie.
Bytes PackMovie(const Bytes& movie, MovieMaker::Packing packing);
