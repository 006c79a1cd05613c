/*
 * Keeps a picture in up to two forms, one in the format its user asked for and one in the format
 * the renderer works with, plus a stencil plane. Memory is allocated when a form is first locked,
 * and one block serves both forms if their layouts agree. Version counters tell which form was
 * written last: a lock converts the older form from the newer one before it hands out a pointer,
 * unless the old content is to be discarded. Clearing goes through the same locks and writes the
 * internal form.
 */
#include "swgen3d/SoftSurface.h"

#include "raster/pixels/ArgbSpans.h"

#include <algorithm>
#include <bit>
#include <cstring>

static int RoundUp(int value, int multiple)
{
    return (value + multiple - 1) / multiple * multiple;
}

static bool IsWriting(SurfaceLock mode)
{
    // Relies on the order of the enumerators: modes that write must not come before kWrite.
    return mode >= SurfaceLock::kWrite;
}

SurfaceBuffer SoftSurface::MakeBuffer(int width, int height, int depth, PixelFormat format, Use use)
{
    SurfaceBuffer buffer {};
    buffer.width = width;
    buffer.height = height;
    buffer.depth = depth;
    buffer.format = format;
    buffer.bytesPerPixel = BytesPerPixel(format);
    // Rows here are rows of 4 by 4 blocks, and a started block counts in full: a width of 5 takes
    // two. The pixel counts of rows and slices stay 0.
    if (IsBlockFormat(format)) {
        buffer.rowBytes = (width + 3) / 4 * BlockBytes(format);
        buffer.sliceBytes = buffer.rowBytes * ((height + 3) / 4);
        return buffer;
    }
    // Targets are stored in whole quads, so 43 by 37 pixels take up 44 by 38. Width and height
    // keep the true size, by which clears and conversions stop.
    const bool isTarget = use == Use::kTarget;
    buffer.rowPixels = isTarget ? RoundUp(width, 2) : width;
    buffer.slicePixels = buffer.rowPixels * (isTarget ? RoundUp(height, 2) : height);
    buffer.rowBytes = buffer.rowPixels * buffer.bytesPerPixel;
    buffer.sliceBytes = buffer.slicePixels * buffer.bytesPerPixel;
    return buffer;
}

SoftSurface::SoftSurface(int width, int height, int depth, PixelFormat format, Use use, bool keepsPrecision,
    uint8_t* data, bool isDepthComplementary)
    : m_external(MakeBuffer(width, height, depth, format, use))
    , m_internal(MakeBuffer(width, height, depth, InternalFormat(format, isDepthComplementary), use))
    , m_stencil(MakeBuffer(width, height, 1, kStencil8, Use::kTarget))
    , m_keepsPrecision(keepsPrecision)
    , m_hasCallerMemory(data)
{
    // The caller's memory is the external form. If the layouts agree the renderer works in it
    // directly, without conversions.
    m_external.data = data;
    if (data && HaveSameLayout())
        m_internal.data = data;
}

SoftSurface::~SoftSurface()
{
    // Both forms may point to one block, which must be freed once. Memory from the caller isn't
    // freed at all, whichever form points to it.
    if (m_internal.data != m_external.data)
        FixedFree(m_internal.data);
    if (!m_hasCallerMemory)
        FixedFree(m_external.data);
    FixedFree(m_stencil.data);
}

// ---- memory

size_t SoftSurface::SizeOf(const SurfaceBuffer& buffer)
{
    // Widened before multiplying, so that the slices of a large volume don't overflow an int.
    return size_t(buffer.sliceBytes) * size_t(buffer.depth);
}

bool SoftSurface::HaveSameLayout() const
{
    return m_external.format == m_internal.format && m_external.rowBytes == m_internal.rowBytes;
}

bool SoftSurface::Allocate(SurfaceBuffer& buffer, const SurfaceBuffer& other)
{
    if (buffer.data)
        return true;
    // Whichever form is locked first gets the memory, and the other joins it later if the layouts
    // agree. New memory is zeroed, and a failed allocation comes back as false.
    buffer.data = other.data && HaveSameLayout()
        ? other.data
        : static_cast<uint8_t*>(FixedAlloc(SizeOf(buffer), kMayFail | kZeroFill));
    return buffer.data;
}

bool SoftSurface::Allocate()
{
    return Allocate(m_internal, m_external) && (!IsDepthFormat(m_external.format) || LockStencil());
}

// ---- locks

uint8_t* SoftSurface::Lock(SurfaceBuffer& buffer, int x, int y, int z, SurfaceLock mode)
{
    buffer.lockMode = mode;
    // Counted when the lock is taken, not when it ends. Two forms that were level are told apart
    // from here on, and the next lock of the other one converts.
    if (IsWriting(mode))
        buffer.version++;
    // In a block format x and y should be multiples of 4: x = 8, y = 4 is the third block of the
    // second row.
    const int offset = IsBlockFormat(buffer.format) ? x / 4 * BlockBytes(buffer.format) + y / 4 * buffer.rowBytes
                                                    : x * buffer.bytesPerPixel + y * buffer.rowBytes;
    return buffer.data + offset + size_t(z) * size_t(buffer.sliceBytes);
}

uint8_t* SoftSurface::LockExternal(int x, int y, int z, SurfaceLock mode)
{
    if (!Allocate(m_external, m_internal))
        return nullptr;
    // With kDiscard the old pixels are about to be overwritten, so converting them would be
    // wasted.
    if (m_external.version < m_internal.version && mode != SurfaceLock::kDiscard)
        Convert(m_external, m_internal);
    return Lock(m_external, x, y, z, mode);
}

static bool IsLessPrecise(PixelFormat format)
{
    return format == kR3G3B2 || format == kA8R3G3B2 || format == kA1R5G5B5 || format == kA2R10G10B10
        || format == kA2B10G10R10;
}

uint8_t* SoftSurface::LockInternal(int x, int y, int z, SurfaceLock mode)
{
    if (!Allocate(m_internal, m_external))
        return nullptr;
    if (mode != SurfaceLock::kDiscard) {
        // Drawing may leave values that the external format can't hold. Sending them there and
        // back rounds them as that format would, so later reads and blending see the coarser
        // values. Both versions are equal afterwards, so this isn't repeated until the internal
        // form is written again.
        if (m_internal.version > m_external.version && m_keepsPrecision && IsLessPrecise(m_external.format)
            && LockExternal(0, 0, 0, SurfaceLock::kReadWrite)) {
            Convert(m_internal, m_external);
            UnlockExternal();
        }
        if (m_internal.version < m_external.version)
            Convert(m_internal, m_external);
    }
    // A new palette changes the colours without a write to the indexes, so the versions don't show
    // it; the stamp does.
    if (IsPaletteFormat(m_external.format) && m_external.data && m_internal.paletteStamp != CurrentPalette().stamp)
        Convert(m_internal, m_external);
    return Lock(m_internal, x, y, z, mode);
}

uint8_t* SoftSurface::LockStencil()
{
    // The stencil has a single form and needs no versions. The pointer is to the first quad, or
    // null if there is no memory, and callers work out the place themselves.
    if (!m_stencil.data)
        m_stencil.data = static_cast<uint8_t*>(FixedAlloc(SizeOf(m_stencil), kMayFail | kZeroFill));
    m_stencil.lockMode = SurfaceLock::kReadWrite;
    return m_stencil.data;
}

static void ConvertBlocks(SurfaceBuffer& destination, const SurfaceBuffer& source, int z)
{
    for (int y = 0; y < source.height; y += 4) {
        const uint8_t* block = source.data + size_t(z) * size_t(source.sliceBytes) + size_t(y / 4 * source.rowBytes);
        for (int x = 0; x < source.width; x += 4, block += BlockBytes(source.format)) {
            uint32_t pixels[16];
            DecodeBlock(source.format, block, pixels);
            // Blocks at the right and lower edge reach beyond the picture: at a width of 5 the
            // second one gives one column. The destination must have 4 bytes to a pixel.
            const int width = std::min(4, source.width - x);
            for (int row = 0; row < std::min(4, source.height - y); row++) {
                memcpy(destination.data + size_t(z) * size_t(destination.sliceBytes)
                        + size_t((y + row) * destination.rowBytes + x * 4),
                    pixels + row * 4, size_t(width) * 4);
            }
        }
    }
}

void SoftSurface::Convert(SurfaceBuffer& destination, const SurfaceBuffer& source)
{
    // Set before the early return, because forms that share memory need nothing else to be level.
    // Blocks are decoded but not encoded, so a destination in a block format keeps its bytes.
    destination.version = source.version;
    destination.paletteStamp = CurrentPalette().stamp;
    if (destination.data == source.data || IsBlockFormat(destination.format))
        return;
    for (int z = 0; z < source.depth; z++) {
        if (IsBlockFormat(source.format)) {
            ConvertBlocks(destination, source, z);
            continue;
        }
        for (int y = 0; y < source.height; y++) {
            const uint8_t* from = source.data + size_t(z) * size_t(source.sliceBytes) + size_t(y * source.rowBytes);
            uint8_t* to
                = destination.data + size_t(z) * size_t(destination.sliceBytes) + size_t(y * destination.rowBytes);
            for (int x = 0; x < source.width; x++) {
                float rgba[4];
                ReadPixel(source.format, from, rgba);
                WritePixel(destination.format, to, rgba);
                from += source.bytesPerPixel;
                to += destination.bytesPerPixel;
            }
        }
    }
}

// ---- single pixels

// ---- clearing

struct ClearedArea {
    int left, top, right, bottom;

    // Cuts the rectangle to the buffer, with right and bottom exclusive. A width or height of 0
    // stands for that of the buffer: x = 40 with width 0 in 43 pixels covers 40 to 42. The sums
    // are made in 64 bits so that large arguments don't overflow.
    ClearedArea(const SurfaceBuffer& buffer, int x, int y, int width, int height)
        : left(std::max(x, 0))
        , top(std::max(y, 0))
        , right(int(std::min<int64_t>(int64_t(x) + (width ? width : buffer.width), buffer.width)))
        , bottom(int(std::min<int64_t>(int64_t(y) + (height ? height : buffer.height), buffer.height)))
    {
    }
    bool IsEmpty() const { return left >= right || top >= bottom; }
    bool IsWhole(const SurfaceBuffer& buffer) const
    {
        return left == 0 && top == 0 && right == buffer.width && bottom == buffer.height;
    }
};

template <class Pixel>
static void Fill(const SurfaceBuffer& buffer, uint8_t* first, const ClearedArea& area, const Pixel& pixel)
{
    // The pointer starts at the area's own corner, so just the row stride is added. Pixels of 4
    // bytes, floats among them, go to the word filler by their bits.
    for (int y = area.top; y < area.bottom; y++, first += buffer.rowBytes) {
        if constexpr (sizeof(Pixel) == sizeof(uint32_t))
            FillWords32(reinterpret_cast<uint32_t*>(first), std::bit_cast<uint32_t>(pixel), area.right - area.left);
        else
            std::fill_n(reinterpret_cast<Pixel*>(first), area.right - area.left, pixel);
    }
}

void SoftSurface::ClearColor(uint32_t argb, int x, int y, int width, int height)
{
    const ClearedArea area(m_internal, x, y, width, height);
    if (area.IsEmpty())
        return;
    // A clear of the whole picture needs no old content and skips the conversion; a partial one
    // must have the pixels around it up to date. Slice 0 is the one cleared.
    uint8_t* const first
        = LockInternal(area.left, area.top, 0, area.IsWhole(m_internal) ? SurfaceLock::kDiscard : SurfaceLock::kWrite);
    if (!first)
        return;
    const uint32_t alpha = argb >> 24, red = argb >> 16 & 255, green = argb >> 8 & 255, blue = argb & 255;
    struct Float2 {
        float red, green;
    };
    struct Float4 {
        float red, green, blue, alpha;
    };
    switch (m_internal.format) {
    case kX8R8G8B8:
    case kA8R8G8B8:
        Fill(m_internal, first, area, argb);
        break;
    // Times 257 spreads 8 bits over 16 exactly: 255 becomes 65535 and 128 becomes 0x8080.
    case kG16R16:
        Fill(m_internal, first, area, green * 257 << 16 | red * 257);
        break;
    case kA16B16G16R16:
        Fill(m_internal, first, area,
            uint64_t(alpha * 257) << 48 | uint64_t(blue * 257) << 32 | uint64_t(green * 257) << 16 | red * 257);
        break;
    case kR32F:
        Fill(m_internal, first, area, float(red) / 255);
        break;
    case kG32R32F:
        Fill(m_internal, first, area, Float2 { float(red) / 255, float(green) / 255 });
        break;
    case kA32B32G32R32F:
        Fill(m_internal, first, area,
            Float4 { float(red) / 255, float(green) / 255, float(blue) / 255, float(alpha) / 255 });
        break;
    default:
        break;
    }
    UnlockInternal();
}

void SoftSurface::ClearDepth(float depth, int x, int y, int width, int height)
{
    const ClearedArea area(m_internal, x, y, width, height);
    if (area.IsEmpty() || !IsDepthFormat(m_internal.format))
        return;
    uint8_t* const first
        = LockInternal(area.left, area.top, 0, area.IsWhole(m_internal) ? SurfaceLock::kDiscard : SurfaceLock::kWrite);
    if (!first)
        return;
    // The complementary format stores depth the other way round, so a clear to 1 writes 0.
    Fill(m_internal, first, area, m_internal.format == kComplementaryDepth ? 1 - depth : depth);
    UnlockInternal();
}

void SoftSurface::ClearStencil(uint8_t value, int x, int y, int width, int height)
{
    const ClearedArea area(m_stencil, x, y, width, height);
    if (area.IsEmpty() || !LockStencil())
        return;
    // Covers the padding of odd sizes as well, since the order within quads doesn't matter when
    // the bytes are equal.
    if (area.IsWhole(m_stencil)) {
        memset(m_stencil.data, value, SizeOf(m_stencil));
    } else {
        for (int row = area.top; row < area.bottom; row++) {
            // Four bytes make a quad, upper pair first: row 1, column 2 is byte 2 + 4 = 6.
            // Anything that reads the stencil must use the same order.
            uint8_t* const quads = m_stencil.data + (row & ~1) * m_stencil.rowPixels + (row & 1) * 2;
            for (int column = area.left; column < area.right; column++)
                quads[(column & ~1) * 2 + (column & 1)] = value;
        }
    }
    UnlockStencil();
}
