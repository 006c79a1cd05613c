/*
 * Decodes one H.263 picture at a time into planes kept between calls. Two stores take turns: the
 * picture in work goes into m_stores[m_current], and the other holds the picture it is predicted
 * from. Decode reads the header, runs through the macroblocks in row order, smooths block edges if
 * asked to, and then swaps the stores unless the picture is disposable. The quantiser, its
 * dequantising row and the coefficient buffer are shared state that passes from macroblock to
 * macroblock, so bits have to be read strictly in stream order.
 */
#include "codecs/h263/H263Decoder.h"

#include <algorithm>
#include <cstring>

H263DecoderState::H263DecoderState(int width, int height)
    : m_width(width)
    , m_height(height)
    , m_columns(H263Align(width) / 16)
    , m_rows(H263Align(height) / 16)
    , m_kernels(GetBlockKernels())
{
    // Has to come before H263GetCodes. The destructor releases the tables again, also for a state
    // whose Allocate failed.
    h263_vlc_tables_acquire();
    m_codes = H263GetCodes();
}

H263DecoderState* H263DecoderState::Create(int width, int height)
{
    H263DecoderState* state = new (kMayFail) H263DecoderState(width, height);
    if (state && !state->Allocate()) {
        delete state;
        return nullptr;
    }
    return state;
}

// Planes are sized in whole macroblocks, 16 x 16 in luma and 8 x 8 in each chroma plane. After a
// failure the caller deletes the state, and the destructor frees what was already there.
bool H263DecoderState::Allocate()
{
    for (Store& store : m_stores) {
        for (int i = 0; i < 3; i++) {
            if (!store[i].Create(m_columns * (i ? 8 : 16), m_rows * (i ? 8 : 16), kBorder))
                return false;
        }
    }
    const size_t count = size_t(m_columns) * size_t(m_rows);
    m_quantisers = static_cast<uint8_t*>(FixedAlloc(count, kZeroFill | kMayFail));
    m_vectors = static_cast<MacroblockVectors*>(FixedNewArray(count, sizeof(MacroblockVectors), kZeroFill | kMayFail));
    if (!m_quantisers || !m_vectors)
        return false;
    // A stream that begins without a key picture is predicted from grey.
    for (Store& store : m_stores) {
        for (BorderedPlane& plane : store)
            plane.Fill(0x7F);
    }
    return true;
}

H263DecoderState::~H263DecoderState()
{
    for (Store& store : m_stores) {
        for (BorderedPlane& plane : store)
            plane.Destroy();
    }
    FixedFree(m_quantisers);
    FixedFree(m_vectors);
    h263_vlc_tables_release();
}

// After an error neither planes nor m_current has changed, so the half-written store is simply
// overwritten by the next picture and the reference survives.
int H263DecoderState::Decode(const uint8_t* data, size_t size, const BorderedPlane*& planes)
{
    // The row is null while nobody holds the dequantising table, and every coefficient would be
    // looked up in it.
    if (!H263DequantRow(1))
        return kH263Malformed;
    H263BitReader reader(data, size);
    // The version decides how escaped levels are laid out, see ReadCoefficients.
    m_version = h263_read_start_code(reader);
    if (m_version != 0 && m_version != 1)
        return kH263Malformed;
    H263PictureHeader header;
    if (const int error = h263_read_picture_header(reader, header))
        return error;
    // The stores are allocated once for one size, so another size is turned away before a pixel is
    // written.
    if (header.width != m_width || header.height != m_height)
        return kH263SizeChanged;

    const size_t count = size_t(m_columns) * size_t(m_rows);
    // Vectors may point up to 16 pixels out of the picture, so the reference needs its border
    // filled first. The vectors are zeroed because skipped and intra macroblocks store none, yet
    // their neighbours are predicted from them.
    if (header.pictureType != kH263I) {
        for (BorderedPlane& plane : m_stores[m_current ^ 1])
            plane.ExtendEdges();
        std::fill_n(m_vectors, count, MacroblockVectors {});
    }
    if (const int error = DecodeMacroblocks(reader, header))
        return error;

    // The reference of the next picture stays as it was coded: only a copy, or a
    // picture that nothing refers to, is smoothed.
    const bool disposable = header.pictureType == kH263DisposableP;
    int output = m_current;
    // A disposable picture is smoothed in place. A reference is copied over its own predecessor,
    // which is no longer needed; after the swap below that copy is also the store the next picture
    // overwrites, which is why planes lasts only until the next call.
    if (deblocking == kDeblockAlways || (deblocking == kDeblockAsHeaderSays && header.deblocking)) {
        if (!disposable) {
            output = m_current ^ 1;
            for (int i = 0; i < 3; i++) {
                const BorderedPlane& from = m_stores[m_current][i];
                // One copy over all rows, side borders included, that stops at the last pixel of
                // the last row.
                memcpy(m_stores[output][i].pixels, from.pixels,
                    size_t(from.pitch) * size_t(from.height - 1) + size_t(from.width));
            }
        }
        Deblock(m_stores[output]);
    }
    planes = m_stores[output];
    // After a disposable picture the next one is written over it and predicted from the same
    // reference.
    if (!disposable)
        m_current ^= 1;
    return kH263Ok;
}

// The header's quantiser holds until a macroblock changes it. Bad codes are noted by the reader
// and reported only at the end, while running out of bits ends the picture at once.
int H263DecoderState::DecodeMacroblocks(H263BitReader& reader, const H263PictureHeader& header)
{
    m_quantiser = header.quantiser;
    m_dequant = H263DequantRow(m_quantiser);
    Place place {};
    for (place.row = 0; place.row < m_rows; place.row++) {
        for (place.column = 0; place.column < m_columns; place.column++, place.index++) {
            // Errors don't end a picture, but from here on there could be nothing else.
            if (!reader.BitsLeft())
                return kH263DataEnded;
            if (header.pictureType == kH263I)
                DecodeIntraPictureMacroblock(reader, place);
            else
                DecodeInterPictureMacroblock(reader, place);
        }
    }
    return reader.Error();
}

// Two bits choose a change of -1, -2, 1 or 2, and the result is held within 1 to 31: at 30, the
// bits 11 give 32 and so 31. The new value stays in force for the macroblocks that follow, and
// m_dequant has to move with it.
void H263DecoderState::ReadQuantiserStep(H263BitReader& reader)
{
    static constexpr int kSteps[4] = { -1, -2, 1, 2 };
    m_quantiser = std::clamp(m_quantiser + kSteps[reader.Read(2)], 1, 31);
    m_dequant = H263DequantRow(m_quantiser);
}

void H263DecoderState::DecodeIntraPictureMacroblock(H263BitReader& reader, const Place& place)
{
    int type = 0;
    while (reader.ReadCode(m_codes->intraType, type) && type == kH263IntraStuffing) { }
    int luma = 0;
    reader.ReadCode(m_codes->lumaPattern, luma);
    // Types from 4 on carry a quantiser step; the low two bits are the chroma pattern either way.
    if (type >= 4)
        ReadQuantiserStep(reader);
    // Six bits, the first luma block highest: luma 8 and chroma 1 make 33, so blocks 0 and 5 are
    // coded.
    DecodeIntraBlocks(reader, place, luma << 2 | (type & 3));
    // Kept for DeblockEdges, which takes its strength from it.
    m_quantisers[place.index] = uint8_t(m_quantiser);
}

void H263DecoderState::DecodeInterPictureMacroblock(H263BitReader& reader, const Place& place)
{
    int symbol = 0;
    // Stuffing is followed by a fresh skip bit, so the loop starts over from that bit and not from
    // the type.
    do {
        if (reader.Read(1)) {
            // The entry in m_quantisers stays what an earlier picture left, and smoothing goes by
            // that.
            CopyMacroblock(place);
            return;
        }
    } while (reader.ReadCode(m_codes->interType, symbol) && symbol == kH263InterStuffing);
    const int type = symbol / 4;
    int luma = 0;
    reader.ReadCode(m_codes->lumaPattern, luma);
    if (type == kH263InterQ || type == kH263IntraQ)
        ReadQuantiserStep(reader);
    m_quantisers[place.index] = uint8_t(m_quantiser);
    if (type >= kH263Intra) {
        DecodeIntraBlocks(reader, place, luma << 2 | (symbol & 3));
        return;
    }
    // The prediction is written into the target first, and the residual is then added on top of
    // it.
    ReadVectors(reader, place, type == kH263Inter4V ? 4 : 1);
    Predict(place);
    // Inter macroblocks send the luma pattern inverted: a 15 read here means that no luma block is
    // coded.
    DecodeInterBlocks(reader, place, (luma ^ 15) << 2 | (symbol & 3));
}

// Vectors are sent as differences to a prediction from their neighbours. Each one is stored before
// the next is predicted, since later blocks of the macroblock may build on it.
void H263DecoderState::ReadVectors(H263BitReader& reader, const Place& place, int count)
{
    MacroblockVectors& vectors = m_vectors[place.index];
    for (int block = 0; block < count; block++) {
        const MotionVector expected = PredictVector(m_vectors, m_columns, place.column, place.row, block);
        const auto read = [&](int component) {
            // Symbol 32 is a difference of 0. Sums wrap around: 31 with symbol 33 gives 32, which
            // becomes -32.
            int symbol = 32;
            reader.ReadCode(m_codes->vector, symbol);
            return WrapVector(component + symbol - 32);
        };
        const int x = read(expected.x);
        const int y = read(expected.y);
        // A single vector fills all four places, so neighbours and Predict needn't know how many
        // were sent.
        if (count == 1)
            vectors.SetAll({ x, y });
        else
            vectors.blocks[block] = { x, y };
    }
}

// Blocks 0 to 3 are the luma quarters in reading order, 4 and 5 the two chroma planes. Block 3 of
// column 2, row 1 starts at pixel 40, 24.
uint8_t* H263DecoderState::BlockTarget(const Place& place, int block, int& pitch)
{
    const BorderedPlane& plane = m_stores[m_current][block < 4 ? 0 : block - 3];
    pitch = plane.pitch;
    if (block >= 4)
        return plane.At(place.column * 8, place.row * 8);
    return plane.At(place.column * 16 + (block & 1) * 8, place.row * 16 + (block >> 1) * 8);
}

void H263DecoderState::DecodeIntraBlocks(H263BitReader& reader, const Place& place, int pattern)
{
    for (int block = 0; block < 6; block++) {
        int pitch;
        uint8_t* target = BlockTarget(place, block, pitch);
        DecodeIntraBlock(reader, pattern >> (5 - block) & 1, target, pitch);
    }
}

void H263DecoderState::DecodeIntraBlock(H263BitReader& reader, bool coded, uint8_t* target, int pitch)
{
    // The mean is sent as 8 plain bits, with 255 in place of 128. Without further coefficients the
    // block is flat at that value.
    int dc = int(reader.Read(8));
    if (dc == 255)
        dc = 128;
    if (!coded) {
        for (int y = 0; y < 8; y++)
            memset(target + ptrdiff_t(y) * pitch, dc, 8);
        return;
    }
    // Starts at position 1, as the mean has been read already. If the runs lead out of the block,
    // the target is left untouched.
    const int last = ReadCoefficients(reader, 1);
    if (last < 64) {
        m_coefficients[0] = int16_t(dc * 8);
        (last < 9 ? m_kernels.inverseReduced : m_kernels.inverse)(m_coefficients, m_values);
        m_kernels.put(m_values, target, pitch);
    }
    // ReadCoefficients writes only the positions it meets, so leftovers, also those of a broken
    // block, would show up in the next one.
    memset(m_coefficients, 0, sizeof(m_coefficients));
}

void H263DecoderState::DecodeInterBlocks(H263BitReader& reader, const Place& place, int pattern)
{
    for (int block = 0; block < 6; block++) {
        if (!(pattern >> (5 - block) & 1))
            continue;
        int pitch;
        uint8_t* target = BlockTarget(place, block, pitch);
        DecodeResidual(reader, target, pitch);
    }
}

void H263DecoderState::DecodeResidual(H263BitReader& reader, uint8_t* target, int pitch)
{
    const int last = ReadCoefficients(reader, 0);
    if (last < 64) {
        // With the first coefficient alone the residual is flat, an eighth of it rounded: 69 gives
        // (276 + 16) >> 5 = 9.
        if (last == 0)
            std::fill_n(m_values, 64, int16_t((m_coefficients[0] * 4 + 16) >> 5));
        else
            (last < 9 ? m_kernels.inverseReduced : m_kernels.inverse)(m_coefficients, m_values);
        m_kernels.add(m_values, target, pitch);
    }
    memset(m_coefficients, 0, sizeof(m_coefficients));
}

// Fills in the coefficients from a scan position on. The result is the position of
// the last one, 64 when the runs lead out of the block.
int H263DecoderState::ReadCoefficients(H263BitReader& reader, int position)
{
    // Each run counts the zeros before a level: from position 0 a run of 2 stores at 2, and the
    // next run counts from 3.
    for (;; position++) {
        int symbol = 0;
        if (!reader.ReadCode(m_codes->runLevel, symbol))
            return 64;
        bool last;
        int level;
        if (symbol != kH263Escape) {
            const H263RunLevel& entry = kH263RunLevels[symbol];
            last = entry.last;
            position += entry.run;
            level = reader.Read(1) ? -entry.level : entry.level;
        } else {
            // Version 0 has 8-bit levels; otherwise a bit ahead of the last flag chooses between
            // 11 and 7.
            const int bits = m_version == 0 ? 8 : reader.Read(1) ? 11 : 7;
            last = reader.Read(1);
            position += int(reader.Read(6));
            const int sign = 1 << (bits - 1);
            // Extends the sign: 7 bits of 0x7F give (127 ^ 64) - 64 = -1.
            level = (int(reader.Read(bits)) ^ sign) - sign;
        }
        // Checked before the position is used as an index, since an escaped run can be as long as
        // 63.
        if (position > 63)
            return 64;
        // The row is indexed from its middle, so negative levels are valid indices.
        m_coefficients[kH263Zigzag[position]] = m_dequant[level];
        if (last)
            return position;
    }
}

void H263DecoderState::CopyMacroblock(const Place& place)
{
    for (int i = 0; i < 3; i++) {
        const int size = i ? 8 : 16;
        const BorderedPlane& from = m_stores[m_current ^ 1][i];
        const BorderedPlane& to = m_stores[m_current][i];
        for (int y = place.row * size; y < (place.row + 1) * size; y++)
            memcpy(to.At(place.column * size, y), from.At(place.column * size, y), size_t(size));
    }
}

void H263DecoderState::Predict(const Place& place)
{
    const auto predict = [&](int plane, int x, int y, int size, MotionVector vector) {
        const BorderedPlane& from = m_stores[m_current ^ 1][plane];
        const BorderedPlane& to = m_stores[m_current][plane];
        // The shift rounds down, so the odd bit is always a half to the right or down: -5 is 3
        // pixels back and a half forward.
        m_kernels.predict(from.At(x + (vector.x >> 1), y + (vector.y >> 1)), from.pitch, to.At(x, y), to.pitch, size,
            vector.x & 1, vector.y & 1);
    };
    const MacroblockVectors& vectors = m_vectors[place.index];
    const MotionVector first = vectors.blocks[0];
    // Four equal vectors are done as one 16 x 16 block. Chroma always has one vector, made from
    // all four.
    if (std::all_of(vectors.blocks + 1, vectors.blocks + 4, [&](const MotionVector& v) { return v == first; })) {
        predict(0, place.column * 16, place.row * 16, 16, first);
    } else {
        for (int i = 0; i < 4; i++)
            predict(0, place.column * 16 + (i & 1) * 8, place.row * 16 + (i >> 1) * 8, 8, vectors.blocks[i]);
    }
    const MotionVector chroma = ChromaVector(vectors);
    predict(1, place.column * 8, place.row * 8, 8, chroma);
    predict(2, place.column * 8, place.row * 8, 8, chroma);
}

// Horizontal edges of the whole picture come first, and the vertical ones then work on their
// result.
void H263DecoderState::Deblock(Store& store)
{
    DeblockEdges(store, false);
    DeblockEdges(store, true);
}

// One direction: the edges inside the macroblocks, and those to the one before,
// which take the strength of the macroblock behind the edge.
void H263DecoderState::DeblockEdges(Store& store, bool vertical)
{
    static constexpr uint8_t kStrengths[32]
        = { 0, 1, 1, 2, 2, 3, 3, 4, 4, 4, 5, 5, 6, 6, 7, 7, 7, 8, 8, 8, 9, 9, 9, 10, 10, 10, 11, 11, 11, 12, 12, 12 };
    const auto smooth = [&](const BorderedPlane& plane, int x, int y, int strength) {
        const ptrdiff_t across = vertical ? 1 : plane.pitch;
        const ptrdiff_t along = vertical ? plane.pitch : 1;
        m_kernels.smoothEdge(plane.At(x, y), across, along, strength);
    };
    for (int row = 0; row < m_rows; row++) {
        for (int column = 0; column < m_columns; column++) {
            // Quantiser 5 gives strength 3. Strength 0 belongs to quantiser 0, such as the zero
            // fill of a macroblock that no picture has coded yet.
            const int strength = kStrengths[m_quantisers[ptrdiff_t(row) * m_columns + column]];
            if (strength == 0)
                continue;
            const int x = column * 16;
            const int y = row * 16;
            // The first row or column has nothing before its edge. Each call covers 8 pixels along
            // the edge, so luma takes two and chroma one.
            if (vertical ? column > 0 : row > 0) {
                smooth(store[0], x, y, strength);
                smooth(store[0], vertical ? x : x + 8, vertical ? y + 8 : y, strength);
                smooth(store[1], x / 2, y / 2, strength);
                smooth(store[2], x / 2, y / 2, strength);
            }
            // The edge in the middle of the macroblock exists in luma only, as a chroma block
            // spans the whole macroblock.
            smooth(store[0], vertical ? x + 8 : x, vertical ? y : y + 8, strength);
            smooth(store[0], x + 8, y + 8, strength);
        }
    }
}
