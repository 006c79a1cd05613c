#include "tools/moviemaker/MovieMaker.h"

#include <cmath>
#include <lzma.h>
#include <stdexcept>
#include <zlib.h>

// ---- Timelines

TimelineMaker& TimelineMaker::Tag(int code, const Bytes& body)
{
    tags.Tag(code, body);
    return *this;
}

TimelineMaker& TimelineMaker::Place(int character, int depth, int x, int y, const char* name)
{
    Placement placement;
    placement.character = character;
    placement.depth = depth;
    placement.matrix = TwipsMatrix::Move(x, y);
    placement.name = name;
    return Place(placement);
}

static Bytes ClipActions(const Placement& placement, int version)
{
    TagWriter out;
    const auto flags = [&out, version](uint32_t value) { version >= 6 ? out.U32(value) : out.U16(int(value)); };
    uint32_t all = 0;
    for (const auto& [events, actions] : placement.clipActions)
        all |= events;
    out.U16(0);
    flags(all);
    for (const auto& [events, actions] : placement.clipActions) {
        flags(events);
        out.U32(uint32_t(actions.bytes.size()) + 1).Data(actions.bytes).U8(0);
    }
    flags(0);
    return out.bytes;
}

TimelineMaker& TimelineMaker::Place(const Placement& p)
{
    const int first = (p.move ? 0x01 : 0) | (p.character ? 0x02 : 0) | (p.matrix ? 0x04 : 0) | (p.color ? 0x08 : 0)
        | (p.ratio ? 0x10 : 0) | (!p.name.empty() ? 0x20 : 0) | (p.clipDepth ? 0x40 : 0)
        | (!p.clipActions.empty() ? 0x80 : 0);
    const int second = (!p.filters.empty() ? 0x01 : 0) | (p.blendMode ? 0x02 : 0) | (p.cacheAsBitmap ? 0x04 : 0)
        | (!p.className.empty() ? 0x08 : 0) | (p.visible ? 0x20 : 0) | (p.background ? 0x40 : 0);
    TagWriter out;
    out.U8(first);
    if (second)
        out.U8(second);
    out.U16(p.depth);
    if (!p.className.empty())
        out.Text(p.className);
    if (p.character)
        out.U16(*p.character);
    if (p.matrix)
        out.Matrix(*p.matrix);
    if (p.color)
        out.ColorTransform(*p.color, true);
    if (p.ratio)
        out.U16(*p.ratio);
    if (!p.name.empty())
        out.Text(p.name);
    if (p.clipDepth)
        out.U16(*p.clipDepth);
    out.Data(p.filters);
    if (p.blendMode)
        out.U8(*p.blendMode);
    if (p.cacheAsBitmap)
        out.U8(*p.cacheAsBitmap);
    if (p.visible)
        out.U8(*p.visible);
    if (p.background)
        out.Color(*p.background, true);
    if (!p.clipActions.empty())
        out.Data(ClipActions(p, version));
    return Tag(second ? kTagPlaceObject3 : kTagPlaceObject2, out.bytes);
}

TimelineMaker& TimelineMaker::PlaceOld(int character, int depth, const TwipsMatrix& matrix)
{
    return Tag(kTagPlaceObject, TagWriter().U16(character).U16(depth).Matrix(matrix).bytes);
}

TimelineMaker& TimelineMaker::Move(int depth, int x, int y)
{
    Placement placement;
    placement.depth = depth;
    placement.move = true;
    placement.matrix = TwipsMatrix::Move(x, y);
    return Place(placement);
}

TimelineMaker& TimelineMaker::Remove(int depth)
{
    return Tag(kTagRemoveObject2, TagWriter().U16(depth).bytes);
}

TimelineMaker& TimelineMaker::RemoveOld(int character, int depth)
{
    return Tag(kTagRemoveObject, TagWriter().U16(character).U16(depth).bytes);
}

TimelineMaker& TimelineMaker::Label(const char* name)
{
    return Tag(kTagFrameLabel, TagWriter().Text(name).bytes);
}

TimelineMaker& TimelineMaker::Actions(const ActionMaker& actions)
{
    return Tag(kTagDoAction, TagWriter().Data(actions.bytes).U8(0).bytes);
}

TimelineMaker& TimelineMaker::StartSound(int sound, int flags)
{
    return Tag(kTagStartSound, TagWriter().U16(sound).U8(flags).bytes);
}

TimelineMaker& TimelineMaker::ShowFrame()
{
    frames++;
    return Tag(kTagShowFrame, {});
}

// ---- Movies

MovieMaker::MovieMaker(int swfVersion, int widthPixels, int heightPixels, double frameRate)
    : TimelineMaker(swfVersion)
    , m_width(widthPixels)
    , m_height(heightPixels)
    , m_frameRate(frameRate)
{
}

int MovieMaker::Character(int code, const Bytes& bodyWithoutId)
{
    Tag(code, TagWriter().U16(m_nextId).Data(bodyWithoutId).bytes);
    return m_nextId++;
}

int MovieMaker::Shape(const ShapeMaker& shape, int generation)
{
    static constexpr int kCodes[] = { kTagDefineShape, kTagDefineShape2, kTagDefineShape3, kTagDefineShape4 };
    return Character(kCodes[generation - 1], shape.TagBody(generation));
}

int MovieMaker::Square(int size, uint32_t rgb)
{
    ShapeMaker shape;
    shape.Fill(shape.Solid(0xff000000 | rgb)).Rectangle(0, 0, size, size);
    return Shape(shape, 1);
}

// Each style stands with its start and end; the two shapes were given the same.
static Bytes MorphStyles(const Bytes& start, const Bytes& end)
{
    // Solid fills and plain lines only: a count, then entries that can be paired.
    TagWriter out;
    size_t position = 0;
    const int fills = start[position++];
    out.U8(fills);
    for (int i = 0; i < fills; i++) {
        if (start[position] != 0)
            throw std::invalid_argument("morphs are written with solid fills");
        out.U8(0);
        out.Data(Bytes(start.begin() + long(position) + 1, start.begin() + long(position) + 5));
        out.Data(Bytes(end.begin() + long(position) + 1, end.begin() + long(position) + 5));
        position += 5;
    }
    const int lines = start[position++];
    out.U8(lines);
    for (int i = 0; i < lines; i++, position += 6) {
        const auto part = [position](const Bytes& from, long first, long last) {
            return Bytes(from.begin() + long(position) + first, from.begin() + long(position) + last);
        };
        out.Data(part(start, 0, 2)).Data(part(end, 0, 2)).Data(part(start, 2, 6)).Data(part(end, 2, 6));
    }
    return out.bytes;
}

int MovieMaker::Morph(const ShapeMaker& start, const ShapeMaker& end)
{
    const auto tables
        = [](const ShapeMaker& shape) { return TagWriter().Data(shape.FillTable(3)).Data(shape.LineTable(3)).bytes; };
    const Bytes styles = MorphStyles(tables(start), tables(end));
    const Bytes startRecords = start.Records();
    TagWriter out;
    out.Rect(start.Bounds()).Rect(end.Bounds());
    out.U32(uint32_t(styles.size() + startRecords.size()));
    return Character(kTagDefineMorphShape, out.Data(styles).Data(startRecords).Data(end.Records()).bytes);
}

int MovieMaker::Sprite(const TimelineMaker& timeline)
{
    TagWriter out;
    out.U16(timeline.frames).Data(timeline.tags.bytes).U16(0);
    return Character(kTagDefineSprite, out.bytes);
}

static Bytes Deflate(const uint8_t* data, size_t size)
{
    uLongf packedSize = compressBound(uLong(size));
    Bytes packed(packedSize);
    if (compress2(packed.data(), &packedSize, data, uLong(size), 6) != Z_OK)
        throw std::runtime_error("deflate failed");
    packed.resize(packedSize);
    return packed;
}

int MovieMaker::Bitmap(int width, int height, const std::vector<uint32_t>& pixels, bool withAlpha)
{
    Bytes rows;
    for (uint32_t pixel : pixels) {
        const uint32_t alpha = withAlpha ? pixel >> 24 : 255;
        rows.push_back(uint8_t(withAlpha ? alpha : 0));
        for (int shift : { 16, 8, 0 }) // premultiplied
            rows.push_back(uint8_t((pixel >> shift & 0xff) * alpha / 255));
    }
    TagWriter out;
    out.U8(5).U16(width).U16(height).Data(Deflate(rows.data(), rows.size()));
    return Character(withAlpha ? kTagDefineBitsLossless2 : kTagDefineBitsLossless, out.bytes);
}

int MovieMaker::BitmapJpeg(const Bytes& jpeg)
{
    return Character(kTagDefineBitsJPEG2, jpeg);
}

int MovieMaker::Button(const std::vector<ButtonRecord>& records, const std::vector<ButtonAction>& actions, bool menu)
{
    TagWriter list;
    for (const ButtonRecord& record : records) {
        list.U8(record.states).U16(record.character).U16(record.depth).Matrix(record.matrix);
        list.ColorTransform({}, true);
    }
    list.U8(0);
    TagWriter out;
    out.U8(menu).U16(actions.empty() ? 0 : int(list.bytes.size()) + 2).Data(list.bytes);
    for (size_t i = 0; i < actions.size(); i++) {
        const Bytes& code = actions[i].actions.bytes;
        const bool last = i + 1 == actions.size();
        out.U16(last ? 0 : int(code.size()) + 5).U16(actions[i].conditions).Data(code).U8(0);
    }
    return Character(kTagDefineButton2, out.bytes);
}

int MovieMaker::Sound(int format, int sampleCount, const Bytes& data)
{
    return Character(kTagDefineSound, TagWriter().U8(format).U32(uint32_t(sampleCount)).Data(data).bytes);
}

int MovieMaker::Font(const char* name, const std::vector<FontGlyph>& glyphs, int ascent, int descent)
{
    constexpr int kHasLayout = 0x80, kWideOffsets = 0x8, kWideCodes = 0x4;

    TagWriter offsets, outlines, codes, advances, boxes;
    const size_t tableSize = (glyphs.size() + 1) * 4;
    for (const FontGlyph& glyph : glyphs) {
        offsets.U32(uint32_t(tableSize + outlines.bytes.size()));
        outlines.Data(glyph.outline.Records());
        codes.U16(glyph.code);
        advances.U16(glyph.advance);
        boxes.Rect({});
    }
    offsets.U32(uint32_t(tableSize + outlines.bytes.size()));
    const std::string_view text = name;
    TagWriter out;
    out.U8(kHasLayout | kWideOffsets | kWideCodes).U8(0).U8(int(text.size()));
    out.Data(Bytes(text.begin(), text.end())).U16(int(glyphs.size()));
    out.Data(offsets.bytes).Data(outlines.bytes).Data(codes.bytes);
    out.U16(ascent).U16(descent).U16(0).Data(advances.bytes).Data(boxes.bytes).U16(0);
    return Character(kTagDefineFont2, out.bytes);
}

int MovieMaker::StaticText(const TwipsRect& bounds, const std::vector<TextRun>& runs)
{
    constexpr int kGlyphBits = 8, kAdvanceBits = 16;

    TagWriter out;
    out.Rect(bounds).Matrix({}).U8(kGlyphBits).U8(kAdvanceBits);
    for (const TextRun& run : runs) {
        out.U8(run.font ? 0x8f : 0x87);
        if (run.font)
            out.U16(run.font);
        out.Color(run.color, true).U16(run.x).U16(run.y);
        if (run.font)
            out.U16(run.height);
        out.U8(int(run.glyphs.size()));
        for (const auto& [glyph, advance] : run.glyphs)
            out.Bits(uint32_t(glyph), kGlyphBits).Bits(uint32_t(advance) & 0xffff, kAdvanceBits);
        out.Align();
    }
    return Character(kTagDefineText2, out.U8(0).bytes);
}

int MovieMaker::EditText(const TwipsRect& bounds, const char* variable, const char* text)
{
    // Bit 7 of the first byte: has text.
    return Character(kTagDefineEditText, TagWriter().Rect(bounds).U8(0x80).U8(0).Text(variable).Text(text).bytes);
}

int MovieMaker::EditText(const TwipsRect& bounds, const TextField& field)
{
    constexpr int kHasFont = 0x1, kHasColor = 0x4, kHasText = 0x80, kHasLayout = 0x2000;

    TagWriter out;
    out.Rect(bounds).U16(field.flags | (field.font ? kHasFont : 0) | kHasColor | kHasText | kHasLayout);
    if (field.font)
        out.U16(field.font).U16(field.height);
    out.Color(field.color, true).U8(field.align).U16(field.leftMargin).U16(field.rightMargin);
    out.U16(field.indent).U16(field.leading).Text(field.variable).Text(field.text.c_str());
    return Character(kTagDefineEditText, out.bytes);
}

int MovieMaker::BinaryData(const Bytes& data)
{
    return Character(kTagDefineBinaryData, TagWriter().U32(0).Data(data).bytes);
}

MovieMaker& MovieMaker::Background(uint32_t rgb)
{
    Tag(kTagSetBackgroundColor, TagWriter().Color(rgb, false).bytes);
    return *this;
}

MovieMaker& MovieMaker::Attributes(uint32_t flags)
{
    Tag(kTagFileAttributes, TagWriter().U32(flags).bytes);
    return *this;
}

MovieMaker& MovieMaker::Export(int character, const char* name)
{
    Tag(kTagExportAssets, TagWriter().U16(1).U16(character).Text(name).bytes);
    return *this;
}

std::vector<int> MovieMaker::Import(const char* url, std::initializer_list<const char*> names)
{
    TagWriter out;
    out.Text(url);
    if (version >= 8)
        out.U8(1).U8(0);
    out.U16(int(names.size()));
    std::vector<int> ids;
    for (const char* name : names) {
        ids.push_back(m_nextId);
        out.U16(m_nextId++).Text(name);
    }
    Tag(version >= 8 ? 71 : 57, out.bytes);
    return ids;
}

MovieMaker& MovieMaker::InitActions(int sprite, const ActionMaker& actions)
{
    Tag(kTagDoInitAction, TagWriter().U16(sprite).Data(actions.bytes).U8(0).bytes);
    return *this;
}

MovieMaker& MovieMaker::Abc(const Bytes& block, bool deferred, const char* name)
{
    Tag(kTagDoABC2, TagWriter().U32(deferred).Text(name).Data(block).bytes);
    return *this;
}

MovieMaker& MovieMaker::SymbolClass(std::initializer_list<std::pair<int, const char*>> symbols)
{
    TagWriter out;
    out.U16(int(symbols.size()));
    for (const auto& [character, name] : symbols)
        out.U16(character).Text(name);
    Tag(kTagSymbolClass, out.bytes);
    return *this;
}

MovieMaker& MovieMaker::ScenesAndLabels(
    const std::vector<std::pair<int, std::string>>& scenes, const std::vector<std::pair<int, std::string>>& labels)
{
    TagWriter out;
    for (const auto* list : { &scenes, &labels }) {
        out.EncodedU32(uint32_t(list->size()));
        for (const auto& [frame, name] : *list)
            out.EncodedU32(uint32_t(frame)).Text(name);
    }
    Tag(kTagDefineSceneAndFrameLabelData, out.bytes);
    return *this;
}

Bytes MovieMaker::Finish(Packing packing)
{
    TagWriter body;
    body.Rect({ 0, m_width * 20, 0, m_height * 20 });
    body.U16(int(std::lround(m_frameRate * 256))).U16(frames).Data(tags.bytes).U16(0);
    TagWriter movie;
    movie.Data({ 'F', 'W', 'S', uint8_t(version) }).U32(uint32_t(body.bytes.size()) + 8).Data(body.bytes);
    return PackMovie(movie.bytes, packing);
}

Bytes PackMovie(const Bytes& movie, MovieMaker::Packing packing)
{
    if (packing == MovieMaker::Packing::none)
        return movie;
    TagWriter out;
    if (packing == MovieMaker::Packing::zlib) {
        out.U8('C').Data(Bytes(movie.begin() + 1, movie.begin() + 8));
        return out.Data(Deflate(movie.data() + 8, movie.size() - 8)).bytes;
    }
    // The alone format begins with 5 property bytes and 8 of length; a movie keeps the
    // former and has its own length.
    lzma_options_lzma options;
    lzma_lzma_preset(&options, 6);
    lzma_stream stream = LZMA_STREAM_INIT;
    if (lzma_alone_encoder(&stream, &options) != LZMA_OK)
        throw std::runtime_error("no LZMA encoder");
    Bytes packed(movie.size() + movie.size() / 3 + 1024);
    stream.next_in = movie.data() + 8;
    stream.avail_in = movie.size() - 8;
    stream.next_out = packed.data();
    stream.avail_out = packed.size();
    const bool done = lzma_code(&stream, LZMA_FINISH) == LZMA_STREAM_END;
    packed.resize(stream.total_out);
    lzma_end(&stream);
    if (!done)
        throw std::runtime_error("LZMA failed");
    out.U8('Z').Data(Bytes(movie.begin() + 1, movie.begin() + 8)).U32(uint32_t(packed.size() - 13));
    out.Data(Bytes(packed.begin(), packed.begin() + 5)).Data(Bytes(packed.begin() + 13, packed.end()));
    return out.bytes;
}
