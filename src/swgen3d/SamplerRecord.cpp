/*
 * Prepares what sampling reads about a texture, and tells which traits of its format need
 * handling. BindLevel() fills one face of a level from a surface, or points the whole level at a
 * dummy texel; level 0 also determines the sizes for choosing a level of detail. Reset() leaves
 * every level readable before anything is bound.
 */
#include "swgen3d/SamplerRecord.h"

#include "memory/Address.h"
#include "swgen3d/SoftSurface.h"

#include <algorithm>
#include <bit>

// What a level without a texture reads: one texel of any format.
alignas(16) static uint8_t s_noTexel[16];

// Sizes must be at least 1, since they are divided by and their highest bit is taken.
static void SetSizes(TextureLevelRecord& level, const int sizes[3], int rowStep, int sliceStep)
{
    // Depth has no shift in the record, only the rest.
    uint64_t* const shifts[] = { &level.widthShift, &level.heightShift, nullptr };
    uint64_t* const rests[] = { &level.widthRest, &level.heightRest, &level.depthRest };
    for (int axis = 0; axis < 3; axis++) {
        // The logarithm rounded down: 256 gives shift 8 and rest 8, 100 gives 6 and 10. Both
        // always add up to 16.
        const int shift = std::bit_width(unsigned(sizes[axis])) - 1;
        if (shifts[axis])
            *shifts[axis] = uint64_t(shift);
        *rests[axis] = uint64_t(16 - shift);
        // Half a texel where 0x10000 is the whole axis: 128 for a size of 256.
        std::fill_n(level.halfTexel[axis], 4, uint16_t(0x8000 / sizes[axis]));
        std::fill_n(level.size[axis], 4, uint16_t(sizes[axis]));
        std::fill_n(level.floatSize[axis], 4, float(sizes[axis]));
    }
    // Ones and row steps alternate, so multiplying pairs of x and y by them and adding gives x + y
    // * rowStep.
    for (int i = 0; i < 8; i++)
        level.rowStep[i] = uint16_t(i & 1 ? rowStep : 1);
    std::fill_n(level.sliceStep, 2, uint32_t(sliceStep));
}

static void Unbind(TextureLevelRecord& level)
{
    static constexpr int kOne[] = { 1, 1, 1 };
    // All six faces go, even when a single face could not be bound. With every size 1, the one
    // texel is all there is to address.
    std::fill_n(level.faces, 6, ToWord(&s_noTexel[0]));
    SetSizes(level, kOne, 1, 1);
}

void SamplerRecord::Reset()
{
    *this = {};
    lodScale = 1;
    filter = TextureFilter::kLinear;
    for (TextureLevelRecord& level : levels)
        Unbind(level);
    // Needs both the scale and the sizes of level 0, so it comes last.
    SetLodSizes();
}

void SamplerRecord::BindLevel(int level, int face, TextureType newType, SoftSurface* surface)
{
    type = newType;
    TextureLevelRecord& record = levels[level];
    // A missing surface and a failed lock end alike, as an unbound level.
    const uint8_t* const pixels = surface ? surface->LockInternal(0, 0, 0, SurfaceLock::kRead) : nullptr;
    // Rows and slices are multiplied as signed words.
    const SurfaceBuffer* const buffer = pixels ? &surface->Internal() : nullptr;
    // 32767 is the largest step that fits a signed word. The slice step counts only for volumes,
    // the one type that moves between slices. The flag belongs to the whole sampler and holds the
    // outcome of the latest call.
    isBound = buffer && buffer->rowPixels < 32768 && (newType != TextureType::kVolume || buffer->slicePixels < 32768);
    if (!isBound) {
        Unbind(record);
    } else {
        // The address is kept beyond the lock, so it holds only while the surface's buffer stays
        // in place.
        surface->UnlockInternal();
        record.faces[face] = ToWord(pixels);
        // Face 0 speaks for the others: sizes, steps and format are taken from it alone.
        if (face == 0) {
            const int sizes[] = { buffer->width, buffer->height, buffer->depth };
            SetSizes(record, sizes, buffer->rowPixels, buffer->slicePixels);
            format = buffer->format;
            ownerFormat = surface->External().format;
        }
    }
    if (level == 0)
        SetLodSizes();
}

void SamplerRecord::SetLodScale(float scale)
{
    lodScale = scale;
    SetLodSizes();
}

void SamplerRecord::SetLodSizes()
{
    // Width twice, then height twice: 256 x 128 at scale 1 gives 256, 256, 128, 128.
    for (int i = 0; i < 4; i++)
        lodSizes2D[i] = levels[0].floatSize[i / 2][0] * lodScale;
    for (int axis = 0; axis < 3; axis++)
        std::fill_n(lodSizes[axis], 4, levels[0].floatSize[axis][0] * lodScale);
}

int SamplerRecord::TexelClass() const
{
    // Counts the channels that a texel really holds; a code that is not listed counts as 4.
    switch (FormatCode()) {
    case kA8:
    case kR32F:
    case kL8:
    case kL16:
    case kFloatDepth:
    case kComplementaryDepth:
        return 1;
    case kG16R16:
    case kG32R32F:
    case kV8U8:
    case kV16U16:
    case kA8L8:
        return 2;
    case kX8R8G8B8:
    case kX8L8V8U8:
        return 3;
    default:
        return 4;
    }
}

bool SamplerRecord::HasWideChannels() const
{
    switch (FormatCode()) {
    case kG16R16:
    case kA16B16G16R16:
    case kV16U16:
    case kQ16W16V16U16:
    case kL16:
        return true;
    default:
        return false;
    }
}

bool SamplerRecord::NeedsScaledAddressing() const
{
    // Only level 0 is looked at. 256 x 64 x 1 needs no scaling, 100 x 64 x 1 does.
    return isBound
        && !std::ranges::all_of(levels[0].size, [](const uint16_t(&size)[4]) { return std::has_single_bit(size[0]); });
}

bool SamplerRecord::HasSmoothBytes() const
{
    // Both axes must share one address mode, and the comparison relies on the order of AddressMode
    // up to kClamp.
    return type == TextureType::k2D && IsLinear() && (FormatCode() == kA8R8G8B8 || FormatCode() == kX8R8G8B8)
        && !DecodesSrgb() && addressModes[0] == addressModes[1] && addressModes[0] <= AddressMode::kClamp;
}

bool SamplerRecord::ChannelIsUnsigned(int channel) const
{
    // Channels that the format lacks count as unsigned: kV8U8 is signed in 0 and 1 only. Unlisted
    // codes are taken as signed throughout.
    switch (FormatCode()) {
    case kNoFormat:
    case kA8:
    case kX8R8G8B8:
    case kA8R8G8B8:
    case kG16R16:
    case kA16B16G16R16:
    case kL8:
    case kL16:
    case kA8L8:
    case kFloatDepth:
    case kComplementaryDepth:
        return true;
    case kR32F:
        return channel > 0;
    case kG32R32F:
    case kV8U8:
    case kX8L8V8U8:
    case kV16U16:
        return channel > 1;
    default:
        return false;
    }
}

bool SamplerRecord::HasAlpha() const
{
    switch (FormatCode()) {
    case kX8R8G8B8:
    case kG16R16:
    case kR32F:
    case kG32R32F:
    case kV8U8:
    case kX8L8V8U8:
    case kV16U16:
    case kL8:
    case kL16:
    case kFloatDepth:
    case kComplementaryDepth:
        return false;
    default:
        return true;
    }
}

bool SamplerRecord::IsFloatFormat() const
{
    // Goes by the stored format, not FormatCode(). Unbinding leaves that field alone, so the
    // answer still describes the last face 0 that was bound.
    switch (format) {
    case kR32F:
    case kG32R32F:
    case kA32B32G32R32F:
    case kFloatDepth:
    case kComplementaryDepth:
        return true;
    default:
        return false;
    }
}
