#include "raster/BitmapImage.h"

#include "memory/Instead.h"
#include "raster/BitmapDecodeJob.h"
#include "raster/BitmapMovieHooks.h"
#include "raster/BitmapSurface.h"
#include "raster/FrameSourceHooks.h"
#include "raster/PurgeManager.h"
#include "raster/RasterPlayer.h"
#include "runtime/PlatformThread.h"
#include "runtime/PlayerTrace.h"
#include "swf/SParser.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

static constexpr int kBitsPerPixel[] = { 1, 2, 4, 8, 16, 32, 32 };

uint32_t BitmapRowBytes(int format, int width)
{
    if (format < kBitmap1 || format > kBitmapFrame || width < 0) {
        TraceAssert();
        return 0;
    }
    return uint32_t((int64_t(width) * kBitsPerPixel[format] + 31) / 32 * 4);
}

void ClearColorTable(ColorTable* table)
{
    std::fill(std::begin(table->colors), std::end(table->colors), 0);
}

const uint8_t Expand5To8Table[32] = { 0x00, 0x0f, 0x17, 0x1f, 0x27, 0x2f, 0x37, 0x3f, 0x47, 0x4f, 0x57, 0x5f, 0x5f,
    0x6f, 0x77, 0x7f, 0x87, 0x8f, 0x97, 0x9f, 0xa7, 0xaf, 0xb7, 0xbf, 0xc7, 0xcf, 0xd7, 0xdf, 0xdf, 0xef, 0xf7, 0xff };

uint32_t Rgb555ToArgb(uint16_t pixel)
{
    return 0xff000000 | uint32_t(Expand5To8Table[pixel >> 10 & 31]) << 16
        | uint32_t(Expand5To8Table[pixel >> 5 & 31]) << 8 | Expand5To8Table[pixel & 31];
}

// The pixels of a bitmap character among the player's purgeable ones.
class BitmapCharacterItem : public PurgeableItem, public FixedObject {
public:
    BitmapCharacterItem(PurgeManager* manager, BitmapImage& image)
        : PurgeableItem(manager, kCharacterPixels)
        , m_image(image)
    {
    }

    size_t GetByteSize() const override { return m_image.GetByteSize(); }
    bool CanPurge() const override
    {
        // To decode images with shared tables again costs most.
        const bool isShown = m_image.surfaceImageCount > 0 || m_image.m_mipLevel;
        return m_image.HasPixels() && m_image.useCount == 0 && !(m_image.usesSharedTables && isShown);
    }
    void Purge() override { m_image.PurgeBits(false); }
    void Restore() override { m_image.EnsureDecoded(); }

private:
    BitmapImage& m_image;
};

// What a background decode and the main thread tell each other.
struct BackgroundDecodeState : FixedObject {
    CriticalSectionLock lock;
    PlatformCondition done;
    bool isPending = false; // queued and not finished
    bool isRunning = false;
    bool purgeRequested = false;
    bool purgeMipLevels = false;
};

BitmapImage::~BitmapImage()
{
    if (SharedImageRef* ref = std::exchange(holder, nullptr))
        ref->Release(true);
    SetFrameSource(nullptr);
    FreeMipChain();
    DropPixels();
    delete m_item;
    delete m_background;
    if (source.buffer)
        source.buffer->Release();
}

void BitmapImage::DropPixels()
{
    delete std::exchange(colorTable, nullptr);
    if (m_item)
        m_item->Unregister();
    if (m_pixelOwner)
        m_pixelOwner.reset();
    else if (!surfaceBacked)
        FixedFree(pixels);
    pixels = lockedPixels = nullptr;
}

// ---- Giving it pixels

void BitmapImage::Reset(int newFormat, int newWidth, int newHeight)
{
    // Smaller copies of a picture that is only decoded again stay good, and may be in use.
    if (width != newWidth || height != newHeight)
        FreeMipChain();
    DropPixels();
    surfaceBacked = deferredDecode = false;
    if (!m_isRestoring)
        borderScanned = transparentBorder = false;
    useCount = 0;
    format = newFormat;
    width = newWidth;
    height = newHeight;
}

bool BitmapImage::Init(int newFormat, int newWidth, int newHeight, const ColorTable* table, bool alignRows)
{
    Reset(newFormat, newWidth, newHeight);
    hasAlpha = table
        && std::any_of(table->colors, table->colors + std::clamp(table->count, 0, 256),
            [](uint32_t color) { return color >> 24 < 255; });
    if (table && format <= kBitmap8) {
        colorTable = new ColorTable;
        colorTable->count = table->count;
        std::copy_n(table->colors, std::clamp(table->count, 0, 256), colorTable->colors);
    }
    return Allocate(alignRows);
}

bool BitmapImage::Allocate(bool alignRows)
{
    m_allocationFailed = false;
    if (width <= 0 || height <= 0)
        return false;
    int64_t bytes = BitmapRowBytes(format, width);
    if (alignRows)
        bytes = (bytes + 255) & -256;
    if (bytes <= 0 || bytes * height > INT32_MAX)
        return false;
    rowBytes = int32_t(bytes);
    if (format == kBitmapFrame)
        return true;
    pixels = static_cast<uint8_t*>(
        FixedAlloc(size_t(rowBytes) * size_t(height), kZeroFill | (allocationMayFail ? kMayFail : 0)));
    m_allocationFailed = !pixels;
    return pixels != nullptr;
}

bool BitmapImage::Replace(int newFormat, int newWidth, int newHeight)
{
    const bool hasOwnPixels = pixels && !m_pixelOwner;
    if (format == newFormat && width == newWidth && height == newHeight && (hasOwnPixels || newFormat == kBitmapFrame))
        return true;
    PurgeBits();
    allocationMayFail = true;
    return Init(newFormat, newWidth, newHeight);
}

void BitmapImage::ShowPixels(std::shared_ptr<const void> owner, const uint32_t* shown, int newWidth, int newHeight)
{
    Reset(kBitmap32, newWidth, newHeight);
    hasAlpha = false;
    rowBytes = width * 4;
    m_pixelOwner = std::move(owner);
    pixels = reinterpret_cast<uint8_t*>(const_cast<uint32_t*>(shown));
    InvalidateMipLevels();
}

void BitmapImage::InitForSurface(BitmapSurface* surface, int newWidth, int newHeight)
{
    FreeMipChain();
    DropPixels();
    delete std::exchange(m_item, nullptr);
    width = newWidth;
    height = newHeight;
    format = kBitmap32;
    rowBytes = 0;
    useCount = 1;
    surfaceImageCount = 0;
    surfaceBacked = noMipLevels = true;
    borderScanned = transparentBorder = false;
    hasAlpha = surface && surface->GetFormat() == kSurfaceArgb32;
    if (surface && (surface->GetWidth() < width || surface->GetHeight() < height))
        TraceAssert();
    else if (surface)
        surface->DescribePixels(*this);
    lockedPixels = pixels;
}

// ---- Bitmap characters

void BitmapImage::SetSource(
    BitmapMovieHooks* movie, SParserBuffer* buffer, const uint8_t* data, int length, int tagCode)
{
    buffer->AddRef();
    RasterPlayer* player = movie->GetRasterPlayer();
    source = { player, movie, buffer, data, length, tagCode, MemorySiteAtWork() };
    delete std::exchange(m_item, nullptr);
    m_item = new BitmapCharacterItem(player->GetPurgeManager(), *this);
    EnsureDecoded(true);
}

void BitmapImage::ReleaseFromCharacter(BitmapImage* image)
{
    if (!image || !image->holder) {
        delete image;
        return;
    }
    if (BitmapMovieHooks* movie = std::exchange(image->source.movie, nullptr))
        image->source.jpegTables = movie->GetJpegTables(image->source.jpegTablesLength);
    image->MarkPurgeWhenSingle();
    image->holder->Release();
}

void BitmapImage::SetHeader(int newFormat, int newWidth, int newHeight, bool withAlpha)
{
    format = newFormat;
    width = newWidth;
    height = newHeight;
    hasAlpha = withAlpha;
}

void BitmapImage::EnsureDecoded(bool headerOnly)
{
    WaitForBackgroundDecode();
    if (pixels || surfaceBacked || !source.data || m_isRestoring)
        return;
    const Instead<int32_t> users(useCount, useCount);
    const Instead<bool> restoring(m_isRestoring, true);
    const TakeMemoryFor site(source.site);
    BitmapDecodeJob(*this).Run(headerOnly);
}

bool BitmapImage::EnsureDecodedIfDeferred()
{
    if (deferredDecode || IsDecodePending())
        EnsureDecoded();
    return hasAlpha;
}

void BitmapImage::AddSurfaceImage()
{
    if (surfaceImageCount > 1024)
        PlayerTrace("Overflow? surfaceImageRefCount: %d\n", surfaceImageCount);
    surfaceImageCount++;
}

void BitmapImage::RemoveSurfaceImage()
{
    if (surfaceImageCount <= 0)
        TraceAssert();
    else
        surfaceImageCount--;
}

void BitmapImage::MarkPurgeWhenSingle()
{
    for (BitmapImage* image = this; image; image = image->m_mipLevel)
        image->purgeWhenSingle = true;
}

// ---- Sharing

SharedImageRef* SharedImageRef::Of(BitmapImage* image)
{
    if (!image->holder)
        image->holder = new SharedImageRef(image);
    image->holder->AddRef();
    return image->holder;
}

void SharedImageRef::Release(bool detachImage)
{
    if (detachImage)
        m_image = nullptr;
    if (--m_count > 0) {
        if (m_count == 1 && m_image && m_image->purgeWhenSingle)
            m_image->PurgeBits();
        return;
    }
    if (BitmapImage* image = std::exchange(m_image, nullptr)) {
        image->holder = nullptr;
        delete image;
    }
    delete this;
}

// ---- Pixels

size_t BitmapImage::GetByteSize() const
{
    if (width <= 0 || height <= 0)
        return 0;
    return size_t(pixels ? uint32_t(std::abs(rowBytes)) : BitmapRowBytes(format, width)) * size_t(height);
}

uint8_t* BitmapImage::AcquireBits()
{
    WaitForBackgroundDecode(); // it changes all that is asked here, the users included
    if (surfaceBacked)
        return lockedPixels = pixels;
    if (format == kBitmapFrame)
        return nullptr;
    if (useCount < 0)
        TraceAssert();
    useCount++;
    if (useCount > 1 && lockedPixels)
        return lockedPixels;
    RestoreBits();
    if (m_item)
        m_item->Touch();
    if (!pixels)
        PlayerTrace("Warning: failed to restore bitmap.  This could be from the bitmap being corrupt or missing or "
                    "we're out of memory.\n");
    return lockedPixels = pixels;
}

void BitmapImage::ReleaseBits()
{
    if (surfaceBacked || format == kBitmapFrame)
        return;
    if (useCount <= 0)
        TraceAssert();
    else if (--useCount == 0)
        lockedPixels = nullptr;
}

void BitmapImage::RestoreBits()
{
    WaitForBackgroundDecode();
    if (pixels || !m_item)
        return;
    m_allocationFailed = false;
    m_item->Restore();
    PurgeManager* manager = m_item->GetManager();
    if (!pixels && m_allocationFailed && manager && manager->PurgeBytes(GetByteSize()) > 0)
        m_item->Restore();
}

void BitmapImage::PurgeBits(bool alsoMipLevels)
{
    if (m_background) {
        const LockGuard guard(m_background->lock);
        if (m_background->isRunning) {
            m_background->purgeRequested = true;
            m_background->purgeMipLevels = alsoMipLevels;
            return;
        }
    }
    if (surfaceBacked || useCount > 0)
        return;
    DropPixels();
    if (alsoMipLevels)
        FreeMipChain();
}

uint32_t BitmapImage::GetPixel(int x, int y) const
{
    if (width <= 0 || height <= 0)
        return 0xff000000;
    const bool atEdge = x <= 0 || x >= width - 1 || y <= 0 || y >= height - 1;
    x = std::clamp(x, 0, width - 1);
    y = std::clamp(y, 0, height - 1);
    if (format == kBitmapFrame) {
        uint32_t pixel = 0;
        if (frameSource)
            frameSource->GetPixel(x, y, pixel);
        return pixel;
    }
    if (!pixels || (transparentBorder && atEdge))
        return 0;
    const uint8_t* row = pixels + ptrdiff_t(y) * rowBytes;
    if (format == kBitmap32)
        return reinterpret_cast<const uint32_t*>(row)[x];
    if (format == kBitmap16)
        return Rgb555ToArgb(reinterpret_cast<const uint16_t*>(row)[x]);
    // Indexes of 1, 2, 4 or 8 bits, the leftmost in the highest bits of a byte.
    const int bits = kBitsPerPixel[format];
    const int first = x * bits;
    const int index = row[first >> 3] >> (8 - bits - (first & 7)) & ((1 << bits) - 1);
    return colorTable ? colorTable->colors[index] : 0;
}

void BitmapImage::ScanTransparentBorder()
{
    if (borderScanned)
        return;
    transparentBorder = false;
    bool isKnown = true;
    if (format == kBitmap32 && int64_t(width) * height <= 0x40000) {
        isKnown = transparentBorder = AcquireBits(); // null also when the frame is given up meanwhile
        for (int y = 0; y < height && transparentBorder; y++) {
            const uint32_t* row = reinterpret_cast<const uint32_t*>(pixels + ptrdiff_t(y) * rowBytes);
            const int step = y == 0 || y == height - 1 ? 1 : std::max(width - 1, 1);
            for (int x = 0; x < width; x += step)
                transparentBorder &= row[x] < 0x1000000;
        }
        ReleaseBits();
    }
    borderScanned = isKnown;
}

// ---- Background decoding

bool BitmapImage::BeginBackgroundDecode()
{
    if (!m_background)
        m_background = new BackgroundDecodeState;
    const LockGuard guard(m_background->lock);
    if (m_background->isPending) {
        TraceAssert();
        return false;
    }
    return m_background->isPending = true;
}

void BitmapImage::EnterBackgroundDecode()
{
    const LockGuard guard(m_background->lock);
    if (!m_background->isPending)
        TraceAssert();
    m_background->isRunning = true;
}

void BitmapImage::LeaveBackgroundDecode()
{
    const LockGuard guard(m_background->lock);
    m_background->isRunning = m_background->isPending = false;
    m_background->done.NotifyAll(m_background->lock);
}

bool BitmapImage::IsDecodePending() const
{
    if (!m_background)
        return false;
    const LockGuard guard(m_background->lock);
    return m_background->isPending;
}

void BitmapImage::WaitForBackgroundDecode()
{
    if (!m_background || m_isRestoring)
        return;
    const LockGuard guard(m_background->lock);
    if (!m_background->isPending)
        return;
    PlayerTrace("Async Bitmap Decoding: Bitmap should not be accessed by the main thread while being decoded in the "
                "background.\n");
    while (m_background->isPending)
        m_background->done.Wait(m_background->lock, PlatformCondition::kForever);
}

void BitmapImage::ApplyPurgeRequest()
{
    if (!m_background)
        return;
    const bool requested = std::exchange(m_background->purgeRequested, false);
    if (requested)
        PurgeBits(m_background->purgeMipLevels);
}
