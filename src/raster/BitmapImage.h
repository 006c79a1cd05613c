#pragma once

#include "memory/FixedSizeHeap.h"
#include "raster/WidePixel.h"

#include <cstdint>

class BitmapSurface;
class ScriptPlayer;
class VideoHooks;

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

int BitmapBitsPerPixel(int format);
uint32_t BitmapRowBytes(int format, int width); // a multiple of 4

struct ColorTable : FixedObject {
    int32_t count = 0;         // of the entries that mean something
    uint32_t colors[256] = {}; // premultiplied ARGB; the others stay transparent
};
void ClearColorTable(ColorTable* table); // the count stays

// The tag that a bitmap character is made from, behind the character's id.
struct BitmapSource {
    ScriptPlayer* movie = nullptr; // which holds the data
    const uint8_t* data = nullptr; // null: the pixels come from elsewhere
    int length = 0;
    int tagCode = 0;
};

// The pixels of a bitmap character, a BitmapData or a video display.
//
// Those of a character are decoded when somebody first acquires them, and again when
// they were purged meanwhile.
class BitmapImage : public FixedObject {
public:
    BitmapImage() = default;
    ~BitmapImage();
    BitmapImage(const BitmapImage&) = delete;
    BitmapImage& operator=(const BitmapImage&) = delete;

    uint8_t* pixels = nullptr;
    uint8_t* lockedPixels = nullptr;  // the same while somebody uses them
    ColorTable* colorTable = nullptr; // of the formats up to 8 bits; owned
    int32_t format = kBitmap32;
    int32_t width = 0;
    int32_t height = 0;
    int32_t rowBytes = 0; // negative when the rows lie bottom-up
    int32_t useCount = 0;
    bool hasAlpha = false;      // some pixels may be transparent
    bool surfaceBacked = false; // the pixels belong to a surface; always there
    bool allocationMayFail = false;
    bool transparentBorder = false; // known after ScanTransparentBorder
    bool borderScanned = false;
    VideoHooks* frameSource = nullptr; // of kBitmapFrame
    BitmapSource source;

    // Makes room for pixels of 0. False when there is none.
    bool Init(int format, int width, int height, const ColorTable* table = nullptr, bool alignRows = false);

    // What is known of pixels that are not decoded yet.
    void SetHeader(int format, int width, int height, bool hasAlpha);
    // Decodes the source, if there is one and no pixels.
    void EnsureDecoded(bool headerOnly = false);

    // The pixels stay where they are between the two. Null when they cannot be had.
    uint8_t* AcquireBits();
    void ReleaseBits();
    void PurgeBits(); // gives the pixels up, unless they are a surface's

    // Premultiplied ARGB; positions outside take the nearest pixel. Opaque black without a size.
    uint32_t GetPixel(int x, int y) const;

    // The same picture in half its width and height, or null.
    BitmapImage* GetMipLevel();
    void InvalidateMipLevels(); // the pixels have changed

    // Notes whether all pixels at the edge are transparent.
    void ScanTransparentBorder();

private:
    void BuildMipLevel();

    BitmapImage* m_mipLevel = nullptr;
};

// A field of 5 bits as a channel of 8; not quite linear.
extern const uint8_t Expand5To8Table[32];
uint32_t Rgb555ToArgb(uint16_t pixel);
