#pragma once

#include "memory/FixedSizeHeap.h"
#include "memory/MemorySites.h"
#include "swf/Geometry.h"

#include <cstdint>
#include <memory>

class BitmapSurface;
class BitmapMovieHooks;
class FrameSourceHooks;
class PurgeManager;
class PurgeableItem;
class RasterPlayer;
class SParserBuffer;
class SharedImageRef;
struct BackgroundDecodeState;
struct VideoFrame;

// How the pixels of a decoded bitmap lie in memory.
enum BitmapFormat : int {
    kBitmap1 = 0, // index into the colour table; the leftmost pixel in the highest bits
    kBitmap2 = 1,
    kBitmap4 = 2,
    kBitmap8 = 3,
    kBitmap16 = 4,    // red, green, blue in bits 14-10, 9-5, 4-0; opaque
    kBitmap32 = 5,    // premultiplied ARGB
    kBitmapFrame = 6, // held by a video display
};

uint32_t BitmapRowBytes(int format, int width); // a multiple of 4

struct ColorTable : FixedObject {
    int32_t count = 0;         // of the entries that mean something
    uint32_t colors[256] = {}; // premultiplied ARGB; the others stay transparent
};
void ClearColorTable(ColorTable* table); // the count stays

// The tag that a bitmap character is made from, behind the character's id.
struct BitmapSource {
    RasterPlayer* player = nullptr;
    BitmapMovieHooks* movie = nullptr; // null once its character has gone
    SParserBuffer* buffer = nullptr;   // holds the data; counted
    const uint8_t* data = nullptr;     // null: the pixels come from elsewhere
    int length = 0;
    int tagCode = 0;
    MemorySite site = nullptr;           // for which it is decoded
    const uint8_t* jpegTables = nullptr; // that the movie's images share
    int jpegTablesLength = 0;
};

// The pixels of a bitmap character, a BitmapData or a video display.
//
// Those of a character are decoded when they are first acquired, and again when
// they were purged meanwhile: only between AcquireBits and ReleaseBits do they stay.
// Main thread, except that the bands of a paint read acquired pixels.
class BitmapImage : public FixedObject {
public:
    BitmapImage() = default;
    ~BitmapImage();
    BitmapImage(const BitmapImage&) = delete;
    BitmapImage& operator=(const BitmapImage&) = delete;

    uint8_t* pixels = nullptr;
    uint8_t* lockedPixels = nullptr;  // the same while they are acquired
    ColorTable* colorTable = nullptr; // of the formats up to 8 bits; owned
    int32_t format = kBitmap32;
    int32_t width = 0;
    int32_t height = 0;
    int32_t rowBytes = 0; // negative when the rows lie bottom-up
    int32_t useCount = 0;
    int32_t surfaceImageCount = 0; // BitmapData objects that show it
    bool hasAlpha = false;         // some pixels may be transparent
    bool surfaceBacked = false;    // the pixels belong to a surface; always there
    bool allocationMayFail = false;
    bool transparentBorder = false; // known after ScanTransparentBorder
    bool borderScanned = false;
    bool noMipLevels = false;
    bool deferredDecode = false;             // only its header has been read
    bool usesSharedTables = false;           // of the movie's JPEG images
    bool purgeWhenSingle = false;            // the pixels go when one holder is left
    FrameSourceHooks* frameSource = nullptr; // of kBitmapFrame
    SharedImageRef* holder = nullptr;        // what BitmapData objects share it through
    BitmapSource source;

    // Makes room for pixels of 0. False when there is none. The mip levels go.
    bool Init(int format, int width, int height, const ColorTable* table = nullptr, bool alignRows = false);
    // Shows the pixels of a surface, which stays where it is as long as the image. Without
    // a surface the image has a size and no pixels.
    void InitForSurface(BitmapSurface* surface, int width, int height);
    // Makes sure of pixels of its own, which may be old ones. False without memory.
    bool Replace(int format, int width, int height);
    // Shows opaque pixels of 32 bits, which nobody changes and the owner keeps.
    void ShowPixels(std::shared_ptr<const void> owner, const uint32_t* shown, int width, int height);

    // ---- Bitmap characters

    // The tag's data lies in the movie; reads only what the image looks like.
    void SetSource(BitmapMovieHooks* movie, SParserBuffer* buffer, const uint8_t* data, int length, int tagCode);
    // The character goes. So does the image, unless BitmapData objects still share it.
    static void ReleaseFromCharacter(BitmapImage* image);
    // What is known of pixels that are not decoded yet.
    void SetHeader(int format, int width, int height, bool hasAlpha);
    // Decodes the source, if there is one and no pixels. Waits for a background decode.
    void EnsureDecoded(bool headerOnly = false);
    bool EnsureDecodedIfDeferred(); // for callers that need to know whether it has alpha
    void AddSurfaceImage();
    void RemoveSurfaceImage();
    void MarkPurgeWhenSingle();

    // ---- Pixels

    // The pixels stay where they are between the two. Null when they cannot be had.
    uint8_t* AcquireBits();
    void ReleaseBits();
    // Gives the pixels up, unless they are a surface's. While a background decode works, that
    // waits for its end.
    void PurgeBits(bool alsoMipLevels = true);
    bool HasPixels() const { return pixels != nullptr; }
    bool CanBeDecoded() const { return source.data != nullptr; }
    size_t GetByteSize() const;

    // Premultiplied ARGB; positions outside take the nearest pixel. Opaque black without a size.
    uint32_t GetPixel(int x, int y) const;

    // Notes whether all pixels at the edge are transparent.
    void ScanTransparentBorder();

    // ---- Smaller copies

    // The same picture in half its width and height, or null. It gets its pixels when
    // they are acquired.
    BitmapImage* GetMipLevel(PurgeManager* manager);
    // The pixels in the rectangle have changed; its maxima are exclusive.
    void InvalidateMipLevels(const IntRect& rect);
    void InvalidateMipLevels() { InvalidateMipLevels({ 0, width, 0, height }); }
    void FreeMipChain();

    // ---- Video

    // Takes the picture's size and pixels; the player's workers help. False without memory.
    bool CopyFromVideoFrame(RasterPlayer* player, const VideoFrame& frame);
    // Leaves the pixels with a video display, which is held.
    void SetFrameSource(FrameSourceHooks* source);

    // ---- Background decoding

    // On the main thread, before the job is queued; false when one is under way.
    bool BeginBackgroundDecode();
    // Around the decoding, on the worker. The second one wakes waiting threads.
    void EnterBackgroundDecode();
    void LeaveBackgroundDecode();
    bool IsDecodePending() const;
    void ApplyPurgeRequest(); // that came while the decode worked

private:
    friend class BitmapCharacterItem;
    friend class MipLevelItem;

    void Reset(int format, int width, int height);
    void DropPixels();
    bool Allocate(bool alignRows);
    void RestoreBits();
    void WaitForBackgroundDecode();
    void RebuildMipLevel(const IntRect* part);
    // Fills this level, which is smaller by the zoom, from the data of a purged image.
    bool DecodeMipFromSource(BitmapImage& original, int zoom);
    bool ReduceFrom(BitmapImage& larger, int levels, const IntRect& area);

    std::shared_ptr<const void> m_pixelOwner; // null: the image itself, or a surface
    PurgeableItem* m_item = nullptr;          // owned
    BitmapImage* m_mipLevel = nullptr;
    BitmapImage* m_parent = nullptr; // of a mip level: the next larger one
    BackgroundDecodeState* m_background = nullptr;
    bool m_allocationFailed = false;
    bool m_isRestoring = false;

    friend class BitmapDecodeJob;
};

// What shares the image of a bitmap character: the character and every BitmapData that
// has not got pixels of its own yet. Counted; the last one frees the image.
class SharedImageRef : public FixedObject {
public:
    static SharedImageRef* Of(BitmapImage* image); // with a reference for the caller

    void AddRef() { m_count++; }
    void Release(bool detachImage = false); // detach: the image goes by itself
    BitmapImage* GetImage() const { return m_image; }

private:
    explicit SharedImageRef(BitmapImage* image)
        : m_image(image)
    {
    }

    BitmapImage* m_image;
    int m_count = 1; // the character's
};

// Rows of a picture that is as large as the image, from an even one on; on any thread.
void ConvertVideoFrameRows(BitmapImage& image, const VideoFrame& frame, int first, int end);

// A field of 5 bits as a channel of 8; not quite linear.
extern const uint8_t Expand5To8Table[32];
uint32_t Rgb555ToArgb(uint16_t pixel);
