/*
 * Encodes pictures into H.263 bits and keeps the same reconstruction a decoder would get, so that
 * both predict from equal pixels. Encode sets up the rate control and the header, then codes a key
 * picture or an inter picture; for the latter, modes and vectors of all macroblocks are chosen
 * before the first is coded. Each macroblock is transformed, quantised and rebuilt into
 * m_stores[m_current], and then written. The stores swap after every picture that isn't
 * disposable, and the quantiser in m_rate has to follow the steps that are really written.
 */
#include "codecs/h263/H263Encoder.h"

#include <algorithm>
#include <climits>
#include <cstring>

static constexpr int kLumaBorder = 32;
static constexpr int kChromaBorder = 16;
static constexpr int kRefreshAfter = 132; // inter pictures

H263EncoderState::H263EncoderState(int width, int height)
    : m_columns(H263Align(width) / 16)
    , m_rows(H263Align(height) / 16)
    , m_count(m_columns * m_rows)
    , m_kernels(GetBlockKernels())
{
    // Encode adds one before use, so the first picture gets 0.
    m_header.temporalReference = -1;
    m_header.width = width;
    m_header.height = height;
    // Also the pitch of the input: luma rows are taken to lie alignedWidth bytes apart, chroma
    // rows half of that.
    m_header.alignedWidth = m_columns * 16;
    m_header.alignedHeight = m_rows * 16;
}

H263EncoderState* H263EncoderState::Create(int width, int height)
{
    H263EncoderState* state = new (kMayFail) H263EncoderState(width, height);
    if (state && !state->Allocate()) {
        delete state;
        return nullptr;
    }
    return state;
}

bool H263EncoderState::Allocate()
{
    constexpr uint32_t kFlags = kZeroFill | kMayFail;
    // Once one plane fails no further one is created, and the destructor cleans up after the early
    // return.
    bool done = true;
    for (Store& store : m_stores) {
        for (BorderedPlane& plane : store.luma.planes)
            done = done && plane.Create(m_columns * 16, m_rows * 16, kLumaBorder);
        for (BorderedPlane& plane : store.chroma)
            done = done && plane.Create(m_columns * 8, m_rows * 8, kChromaBorder);
    }
    if (!done)
        return false;
    m_refresh = static_cast<uint8_t*>(FixedAlloc(size_t(m_count), kFlags));
    m_modes = static_cast<uint8_t*>(FixedAlloc(size_t(m_count), kFlags));
    m_vectors = static_cast<MacroblockVectors*>(FixedNewArray(size_t(m_count), sizeof(MacroblockVectors), kFlags));
    if (!m_refresh || !m_modes || !m_vectors)
        return false;
    for (Store& store : m_stores) { // as a decoder begins
        // Only plane 0 holds the picture itself; FillHalfPixels makes the others before an inter
        // picture is searched.
        store.luma.planes[0].Fill(0x7F);
        for (BorderedPlane& plane : store.chroma)
            plane.Fill(0x7F);
    }
    return true;
}

H263EncoderState::~H263EncoderState()
{
    for (Store& store : m_stores) {
        for (BorderedPlane& plane : store.luma.planes)
            plane.Destroy();
        for (BorderedPlane& plane : store.chroma)
            plane.Destroy();
    }
    FixedFree(m_refresh);
    FixedFree(m_modes);
    FixedFree(m_vectors);
}

// Visits the macroblocks row by row, the order in which they stand in the stream, with index
// counting along.
template <class Function> void H263EncoderState::ForEachMacroblock(const Function& function)
{
    Place place {};
    for (place.row = 0; place.row < m_rows; place.row++) {
        for (place.column = 0; place.column < m_columns; place.column++, place.index++)
            function(place);
    }
}

// Turns the largest macroblock difference into 0 to 100, where 100 is no difference at all. Half
// the scale is a likeness of 50, and at 10 pictures a second that becomes (3000 - 1500) * 0.14 /
// 10 + 50 = 71. Slower rates count as 10, faster ones add less.
static int EstimateMotion(int largestDifference, double scale, float frameRate)
{
    const int likeness = int((1 - largestDifference / scale) * 100);
    const double rate = frameRate > 10 ? double(frameRate) : 10;
    return std::clamp(int((3000 - 30 * likeness) * 0.14 / rate + likeness), 0, 100);
}

// On entry size is the room in output, on success the bytes used. After a writer error size,
// pictureType, m_current and m_pictures are unchanged, so the last reference stays in use.
int H263EncoderState::Encode(const H263InputPlanes& input, const H263EncodeRequest& request, uint8_t* output,
    int32_t& size, int32_t* estimate, int32_t& pictureType)
{
    if (!H263QuantRow(1) || !H263DequantRow(1))
        return kH263Malformed;
    m_writer = H263BitWriter(output, size);
    m_input = input;
    m_rate.SetUp(int64_t(std::max(request.bytesPerFrame, 0)) * 8, m_count, request.quality, useAdjustedQuantiser);
    // A dropped picture is a success of 0 bytes. It leaves before the temporal reference moves on,
    // so the numbers in the stream have no gap.
    if (mayDrop && m_rate.DropsPicture()) {
        size = 0;
        return kH263Ok;
    }

    m_header.temporalReference = (m_header.temporalReference + 1) & 255;
    m_header.deblocking = deblocking;
    if (request.keyFrame) {
        m_header.pictureType = kH263I;
        m_disposables = 0;
        // Has to be measured before EncodeKeyPicture writes over the store it compares with.
        if (estimate && m_pictures > 0) {
            *estimate = EstimateMotion(LargestDifference(m_stores[m_current].luma.planes[0]), 65280, request.frameRate);
        }
        EncodeKeyPicture();
    } else {
        // With a disposableRun of 2 a key picture is followed by two disposable pictures, one that
        // is kept, two disposable ones and so on.
        const bool disposable = m_disposables < disposableRun;
        m_header.pictureType = disposable ? kH263DisposableP : kH263P;
        m_disposables = disposable ? m_disposables + 1 : 0;
        EncodeInterPicture();
        if (estimate)
            *estimate = EstimateMotion(m_largestDifference, 56064, request.frameRate);
    }
    if (m_writer.Error())
        return m_writer.Error();
    pictureType = m_header.pictureType;
    m_pictures++;
    // A disposable picture is overwritten by the next one, which uses the same reference.
    if (m_header.pictureType != kH263DisposableP)
        m_current ^= 1;
    // Bits rounded up to bytes: 17 bits take 3.
    size = int32_t((m_writer.Position() + 7) / 8);
    return kH263Ok;
}

int H263EncoderState::LargestDifference(const BorderedPlane& plane) const
{
    int largest = 0;
    for (int y = 0; y < plane.height; y += 16) {
        for (int x = 0; x < plane.width; x += 16) {
            const uint8_t* pixels = m_input.y + ptrdiff_t(y) * m_header.alignedWidth + x;
            largest
                = std::max(largest, m_kernels.difference16(pixels, m_header.alignedWidth, plane.At(x, y), plane.pitch));
        }
    }
    return largest;
}

// The rate control has to start the picture first, as that settles the quantiser the header
// carries. The picture type must be set by then.
void H263EncoderState::WriteHeader()
{
    m_rate.StartPicture(m_header.pictureType == kH263I);
    m_header.quantiser = m_rate.Quantiser();
    h263_write_picture_header(m_writer, m_header);
}

void H263EncoderState::EncodeKeyPicture()
{
    WriteHeader();
    ForEachMacroblock([&](const Place& place) {
        Macroblock block;
        // Taken before the blocks are coded, because Quantise and Dequantise ask m_rate for the
        // quantiser that includes this step.
        block.step = m_rate.TakeStep();
        block.type = block.step ? kH263IntraQ : kH263Intra;
        // Coding comes before writing: the type code already contains the chroma pattern, which is
        // known only after all six blocks are quantised.
        EncodeIntraMacroblock(place, block);
        WriteMacroblock(place, block);
        m_rate.EndMacroblock();
        if (place.column == m_columns - 1)
            m_rate.EndRow(m_writer.Position());
    });
    m_writer.AlignToByte();
    m_rate.EndPicture(m_writer.Position());
    FillRefreshCounters();
}

void H263EncoderState::EncodeInterPicture()
{
    Store& reference = m_stores[m_current ^ 1];
    // Without a search all vectors are 0, so neither the border nor the half pixels of the
    // reference are ever read.
    if (!noMotionSearch) {
        reference.luma.planes[0].ExtendEdges();
        for (BorderedPlane& plane : reference.chroma)
            plane.ExtendEdges();
        reference.luma.FillHalfPixels(m_kernels);
    }
    WriteHeader();
    // Fills m_modes and m_vectors for the whole picture from the input and the reference alone,
    // and leaves m_largestDifference for the estimate in Encode.
    FindMotion();
    m_intraCount = 0;
    ForEachMacroblock([&](const Place& place) {
        Macroblock block;
        block.type = m_modes[place.index];
        // There is no type for four vectors with a quantiser step, so such a macroblock keeps the
        // quantiser it finds.
        block.step = block.type == kH263Inter4V ? 0 : m_rate.TakeStep();
        if (block.step)
            block.type = block.type == kH263Intra ? kH263IntraQ : kH263InterQ;
        if (block.type >= kH263Intra) {
            m_intraCount++;
            EncodeIntraMacroblock(place, block);
        } else {
            EncodeInterMacroblock(place, block);
        }
        // With no coded block and no motion, the rebuilt macroblock is already the copy a decoder
        // makes for a skip bit. For these types all four vectors are equal, so the first one is
        // enough.
        const bool skipped
            = block.type <= kH263InterQ && !block.pattern && m_vectors[place.index].blocks[0] == MotionVector {};
        m_writer.Write(skipped, 1);
        // The decoder never sees the step of a skipped macroblock, so the quantiser has to go back
        // to what it was.
        if (skipped)
            m_rate.UndoStep();
        else
            WriteMacroblock(place, block);
        m_rate.EndMacroblock();
        if (place.column == m_columns - 1)
            m_rate.EndRow(m_writer.Position());
    });
    m_writer.AlignToByte();
    m_rate.EndPicture(m_writer.Position());
    // Above 30 percent, 31 of 100 macroblocks for example, the picture counts like a key picture
    // for the refresh.
    if (m_intraCount * 10 > m_count * 3)
        FillRefreshCounters();
}

// After a key picture all macroblocks would be due at once, so they start apart.
void H263EncoderState::FillRefreshCounters()
{
    // Lives on between calls and is shared by all encoders, so the spread depends on what was
    // encoded before.
    static uint16_t seed = 13381;
    for (int i = 0; i < m_count; i++) {
        // Only counters at 0 get a new start; those already running keep their place.
        if (m_refresh[i])
            continue;
        seed = uint16_t((0xFFFFFFFFu - seed) * 32699u);
        // Scales to 0 to 132, where the remainder turns 132 into 0, so no counter starts out
        // already due.
        m_refresh[i] = uint8_t(int(seed / 65535.0 * kRefreshAfter + 0.5) % kRefreshAfter);
    }
}

void H263EncoderState::FindMotion()
{
    m_largestDifference = 0;
    ForEachMacroblock([&](const Place& place) { DecideMode(place); });
}

// Chooses between intra, one vector and four, and leaves the choice in m_modes and m_vectors.
// Differences are weighed against the input's own deviation, with margins that favour the simpler
// mode.
void H263EncoderState::DecideMode(const Place& place)
{
    const MotionReference& reference = m_stores[m_current ^ 1].luma;
    const int x = place.column * 16;
    const int y = place.row * 16;
    int pitch;
    const uint8_t* pixels = InputBlock(place, 0, pitch);
    const int zeroDifference
        = m_kernels.difference16(pixels, pitch, reference.planes[0].At(x, y), reference.planes[0].pitch);
    m_largestDifference = std::max(m_largestDifference, zeroDifference);

    MacroblockVectors& vectors = m_vectors[place.index];
    uint8_t& mode = m_modes[place.index];
    uint8_t& refresh = m_refresh[place.index];
    // Intra with zero vectors is the state the early returns leave behind. A decoder also has
    // zeros there for intra macroblocks, and the prediction of neighbouring vectors relies on it.
    mode = kH263Intra;
    vectors = {};
    // Coding a macroblock anew from time to time ends errors that a decoder would otherwise carry
    // along. At a counter of 131 this picture is the one.
    if (++refresh >= kRefreshAfter) {
        refresh = 0;
        return;
    }

    int cost = zeroDifference - kZeroVectorBonus;
    MotionFound found {};
    // Without a search four vectors can then never win.
    found.blocksCost = INT_MAX;
    if (!noMotionSearch) {
        found = SearchMotion(m_kernels, reference, pixels, pitch, x, y, zeroDifference);
        cost = found.wholeCost;
    }
    // Four vectors cost more bits, so they must win by more than 100: against 3000, 2900 is not
    // enough and 2899 is.
    const bool split = found.blocksCost < cost - 100;
    if (split)
        cost = found.blocksCost;
    int deviation = 0;
    for (int i = 0; i < 4; i++)
        deviation += m_kernels.deviation8(pixels + ptrdiff_t(i >> 1) * 8 * pitch + (i & 1) * 8, pitch);
    // Intra has to be better by more than 500: against 3000, 2499 is chosen and 2500 is not. The
    // counter restarts, as the macroblock has just been refreshed.
    if (deviation < cost - 500) {
        refresh = 0;
        return;
    }
    mode = split ? kH263Inter4V : kH263Inter;
    if (split)
        std::copy_n(found.blocks, 4, vectors.blocks);
    else
        vectors.SetAll(found.whole);
}

// Numbers blocks as the decoder does: 0 to 3 are the luma quarters in reading order, 4 is u and 5
// is v.
const uint8_t* H263EncoderState::InputBlock(const Place& place, int index, int& pitch) const
{
    if (index >= 4) {
        pitch = m_header.alignedWidth / 2;
        return (index == 4 ? m_input.u : m_input.v) + ptrdiff_t(place.row) * 8 * pitch + place.column * 8;
    }
    pitch = m_header.alignedWidth;
    return m_input.y + ptrdiff_t(place.row * 16 + (index >> 1) * 8) * pitch + place.column * 16 + (index & 1) * 8;
}

// Points into the picture being rebuilt, which first holds the prediction and then the result.
uint8_t* H263EncoderState::OutputBlock(const Place& place, int index, int& pitch) const
{
    const Store& store = m_stores[m_current];
    const BorderedPlane& plane = index < 4 ? store.luma.planes[0] : store.chroma[index - 4];
    pitch = plane.pitch;
    if (index >= 4)
        return plane.At(place.column * 8, place.row * 8);
    return plane.At(place.column * 16 + (index & 1) * 8, place.row * 16 + (index >> 1) * 8);
}

// The position of the last level other than 0, or -1.
int H263EncoderState::Quantise(const int16_t* coefficients, int first, int16_t* levels) const
{
    // Levels come out in scan order, while the coefficients are in block order. With first at 1,
    // levels[0] is not written.
    const int16_t* row = H263QuantRow(m_rate.Quantiser());
    int last = -1;
    for (int i = first; i < 64; i++) {
        levels[i] = row[coefficients[kH263Zigzag[i]]];
        if (levels[i])
            last = i;
    }
    return last;
}

// Puts the levels through the same table the decoder uses, so the rebuilt block doesn't drift from
// the decoder's. The buffer still holds the forward transform and has to be cleared.
void H263EncoderState::Dequantise(const int16_t* levels, int first, int last, int16_t* coefficients) const
{
    const int16_t* row = H263DequantRow(m_rate.Quantiser());
    memset(coefficients, 0, 64 * sizeof(int16_t));
    for (int i = first; i <= last; i++)
        coefficients[kH263Zigzag[i]] = row[levels[i]];
}

void H263EncoderState::EncodeIntraMacroblock(const Place& place, Macroblock& block)
{
    block.pattern = 0;
    for (int i = 0; i < 6; i++)
        EncodeIntraBlock(place, i, block);
}

void H263EncoderState::EncodeIntraBlock(const Place& place, int index, Macroblock& block)
{
    static constexpr uint8_t kNothing[8] = {};
    int pitch, targetPitch;
    const uint8_t* pixels = InputBlock(place, index, pitch);
    uint8_t* target = OutputBlock(place, index, targetPitch);
    int16_t values[64], coefficients[64];
    // A pitch of 0 subtracts the same eight zeros from every row, which only widens the pixels to
    // 16 bits.
    m_kernels.subtract(pixels, pitch, kNothing, 0, values);
    m_kernels.forward(values, coefficients);
    // An eighth, rounded: 1020 gives 128. The limits keep 0 and 255 out; the latter is what
    // WriteMacroblock sends for 128.
    const int dc = std::clamp((coefficients[0] + 4) >> 3, 1, 254);
    block.dc[index] = uint8_t(dc);
    block.last[index] = Quantise(coefficients, 1, block.levels[index]);
    // A decoder paints a block without further levels flat, so the same is done here without a
    // transform.
    if (block.last[index] < 0) {
        for (int y = 0; y < 8; y++)
            memset(target + ptrdiff_t(y) * targetPitch, dc, 8);
        return;
    }
    block.pattern |= 32 >> index;
    Dequantise(block.levels[index], 1, block.last[index], coefficients);
    // Has to follow Dequantise, which clears the whole block.
    coefficients[0] = int16_t(dc * 8);
    m_kernels.inverse(coefficients, values);
    m_kernels.put(values, target, targetPitch);
}

void H263EncoderState::EncodeInterMacroblock(const Place& place, Macroblock& block)
{
    Predict(place);
    block.pattern = 0;
    for (int i = 0; i < 6; i++)
        EncodeResidual(place, i, block);
}

// Writes the prediction into the store being rebuilt; EncodeResidual then reads it from there.
void H263EncoderState::Predict(const Place& place)
{
    const Store& reference = m_stores[m_current ^ 1];
    const MacroblockVectors& vectors = m_vectors[place.index];
    const bool split = m_modes[place.index] == kH263Inter4V;
    int pitch, referencePitch;
    for (int i = 0; i < (split ? 4 : 1); i++) {
        uint8_t* target = OutputBlock(place, i, pitch);
        const uint8_t* from = reference.luma.At(
            place.column * 16 + (i & 1) * 8, place.row * 16 + (i >> 1) * 8, vectors.blocks[i], referencePitch);
        // At has already picked the plane that fits the half-pixel part of the vector, so nothing
        // is left to interpolate. Chroma has no such planes and passes the odd bits on below.
        m_kernels.predict(from, referencePitch, target, pitch, split ? 8 : 16, false, false);
    }
    const MotionVector chroma = ChromaVector(vectors);
    for (int i = 0; i < 2; i++) {
        uint8_t* target = OutputBlock(place, 4 + i, pitch);
        const BorderedPlane& plane = reference.chroma[i];
        m_kernels.predict(plane.At(place.column * 8 + (chroma.x >> 1), place.row * 8 + (chroma.y >> 1)), plane.pitch,
            target, pitch, 8, chroma.x & 1, chroma.y & 1);
    }
}

void H263EncoderState::EncodeResidual(const Place& place, int index, Macroblock& block)
{
    int pitch, targetPitch;
    const uint8_t* pixels = InputBlock(place, index, pitch);
    uint8_t* target = OutputBlock(place, index, targetPitch);
    int16_t values[64], coefficients[64];
    m_kernels.subtract(pixels, pitch, target, targetPitch, values);
    m_kernels.forward(values, coefficients);
    block.last[index] = Quantise(coefficients, 0, block.levels[index]);
    // The prediction in the target is then the final picture, as it is for a decoder that finds
    // the block not coded.
    if (block.last[index] < 0)
        return;
    block.pattern |= 32 >> index;
    Dequantise(block.levels[index], 0, block.last[index], coefficients);
    m_kernels.inverse(coefficients, values);
    m_kernels.add(values, target, targetPitch);
}

// Writes the parts in the order the decoder reads them: type with chroma pattern, luma pattern,
// quantiser step, vectors, and then the blocks.
void H263EncoderState::WriteMacroblock(const Place& place, const Macroblock& block)
{
    const bool intra = block.type >= kH263Intra;
    const int chroma = block.pattern & 3;
    if (m_header.pictureType == kH263I)
        m_writer.WriteCode(kH263IntraTypeCodes, kH263IntraStuffing, (block.type - kH263Intra) * 4 + chroma);
    else
        m_writer.WriteCode(kH263InterTypeCodes, kH263InterStuffing, block.type * 4 + chroma);
    const int luma = block.pattern >> 2;
    // Inverted for inter macroblocks, which the decoder undoes.
    m_writer.WriteCode(kH263LumaPatternCodes, 16, intra ? luma : luma ^ 15);
    // The steps -1, -2, 1 and 2 become 0, 1, 2 and 3, the positions of the decoder's kSteps.
    if (block.step)
        m_writer.Write(uint32_t(block.step < 0 ? -block.step - 1 : block.step + 1), 2);
    if (!intra)
        WriteVectors(place, block.type == kH263Inter4V ? 4 : 1);
    for (int i = 0; i < 6; i++) {
        if (intra)
            m_writer.Write(block.dc[i] == 128 ? 255 : block.dc[i], 8);
        if (block.pattern & (32 >> i))
            WriteLevels(block.levels[i], intra ? 1 : 0, block.last[i]);
    }
}

void H263EncoderState::WriteVectors(const Place& place, int count)
{
    for (int i = 0; i < count; i++) {
        const MotionVector vector = m_vectors[place.index].blocks[i];
        const MotionVector expected = PredictVector(m_vectors, m_columns, place.column, place.row, i);
        // The difference wraps so that it fits the 64 codes. For 31 where -1 is expected, 32
        // becomes -32 and symbol 0; the decoder gets -33 and wraps it back to 31.
        m_writer.WriteCode(kH263VectorCodes, 64, WrapVector(vector.x - expected.x) + 32);
        m_writer.WriteCode(kH263VectorCodes, 64, WrapVector(vector.y - expected.y) + 32);
    }
}

// Writes each level with the number of zeros before it. The level at last isn't 0, so the flag
// that ends the block is sure to be written.
void H263EncoderState::WriteLevels(const int16_t* levels, int first, int last)
{
    int run = 0;
    for (int i = first; i <= last; i++) {
        const int level = levels[i];
        if (!level) {
            run++;
            continue;
        }
        // Pairs without a short code of their own come back as the escape symbol and are spelled
        // out.
        const int symbol = m_runLevels.Find(i == last, run, std::abs(level));
        m_writer.WriteCode(kH263RunLevelCodes, kH263Escape + 1, symbol);
        if (symbol != kH263Escape) {
            m_writer.Write(level < 0, 1);
        } else {
            // Seven bits with sign hold -64 to 63. This is the layout ReadCoefficients expects of
            // version 1: size, last flag, run, level.
            const bool large = level < -64 || level >= 64;
            m_writer.Write(large, 1);
            m_writer.Write(i == last, 1);
            m_writer.Write(uint32_t(run), 6);
            m_writer.Write(uint32_t(level), large ? 11 : 7);
        }
        run = 0;
    }
}
