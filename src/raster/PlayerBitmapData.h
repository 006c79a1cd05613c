#pragma once

#include "memory/PointerHashMap.h"
#include "raster/BitmapImage.h"
#include "swf/Geometry.h"

class BitmapSurface;
class BitmapUserHooks;
class Collector;
class RasterPlayer;
struct BitmapFilter;
struct DrawTransform;
struct PixelTarget;

// The pixels that scripts work on; shared by everything that shows them. Counted.
//
// They lie in a surface of its own, which stays locked; until a caller asks for single
// pixels, a bitmap made from a character shows the character's image instead. Without
// pixels (disposed, or too large) its size is 0.
//
// The operations on pixels neither check whether the caller may use them nor say that
// pixels have changed: call SyncForPixelAccess first and InvalidateRect afterwards.
// Rectangles are in pixels, their maxima exclusive. Main thread only.
class PlayerBitmapData : public FixedObject {
public:
    // Shares the image, when there is one.
    explicit PlayerBitmapData(RasterPlayer* player, BitmapImage* characterImage = nullptr);
    // Filled with the ARGB colour. Without pixels when the size is not allowed.
    static PlayerBitmapData* Create(
        RasterPlayer* player, int width, int height, bool transparent, uint32_t argb, bool sl3 = true);
    static PlayerBitmapData* Clone(RasterPlayer* player, const PlayerBitmapData& source, bool onHeap = true);
    // Takes the surface, or copies it.
    static PlayerBitmapData* FromSurface(RasterPlayer* player, BitmapSurface* surface, bool adopt, bool onHeap = true);

    // A user shows the bitmap and hears of changes. It may use it several times.
    void AddUser(BitmapUserHooks* user);
    void Release(BitmapUserHooks* user);
    bool IsShownBy(const BitmapUserHooks* user) const;
    bool IsShared() const { return m_references > 1; }

    int GetWidth() const;
    int GetHeight() const;
    bool IsTransparent() const;
    bool HasPixels() const; // or can get them
    bool HasBitmapImage() const { return GetImage(); }
    BitmapImage* GetImage() const;                          // what fills read; null without pixels
    BitmapSurface* GetSurface() const { return m_surface; } // null while it shares an image
    RasterPlayer* GetPlayer() const { return m_player; }

    bool HasSurface() const;   // with pixels
    void SyncForPixelAccess(); // gives it pixels of its own
    void LeaveHeap();          // fonts of the platform draw into no memory of the heap
    void Dispose();

    uint32_t GetPixel(int x, int y) const; // straight ARGB; 0 outside
    void SetPixel32(int x, int y, uint32_t argb);
    void SetPixel(int x, int y, uint32_t rgb); // keeps the alpha

    // While a script has locked it, nobody hears of changes.
    void SetScriptLock(bool locked) { m_isScriptLocked = locked; }
    bool IsLockedOrUnshown() const { return m_isScriptLocked || m_userCount == 0; }
    void InvalidateRect(const IntRect& rect);
    void InvalidateAll() { InvalidateRect({ 0, GetWidth(), 0, GetHeight() }); }

    // From now on the collector hears of the bytes that it holds.
    void StartMemoryAccounting();

    // Copies for other users, kept until the pixels change. Null when they cannot be had.
    BitmapSurface* GetScaledCopy(int width, int height, bool smoothing);
    BitmapSurface* GetGpuCopy();

    // ---- Operations on rectangles

    // From the source rectangle to the point, laid over what is there unless replace is
    // set. The other surface's alpha, from its point on, makes the source more transparent.
    static IntRect CopyPixelsCore(const PixelTarget& source, BitmapSurface* destination, const IntRect& sourceRect,
        IntPoint at, BitmapSurface* alpha, const IntPoint* alphaAt, bool replace);

    // The same from a bitmap, or through the alpha of one, that may be this one: what is read is what was there before.
    IntRect CopyPixels(PlayerBitmapData& source, const IntRect& sourceRect, IntPoint at, PlayerBitmapData* alpha,
        IntPoint alphaAt, bool replace);

    enum Channel : int { kRed = 1, kGreen = 2, kBlue = 4, kAlpha = 8 };
    void CopyChannel(BitmapSurface* source, const IntRect& sourceRect, IntPoint at, int from, int to);

    enum Comparison : int { kLess = 0, kGreater, kEqual, kNotEqual, kLessOrEqual, kGreaterOrEqual };
    // Stored pixels against the threshold; those that pass become the (stored) colour. How many.
    static int Threshold(BitmapSurface* source, BitmapSurface* destination, const IntRect& sourceRect, IntPoint at,
        int comparison, uint32_t threshold, uint32_t color, uint32_t mask, bool copySource);

    // Tables of 256 colours, which are added up; null: the channel stays.
    static void PaletteMap(BitmapSurface* source, BitmapSurface* destination, const IntRect& sourceRect, IntPoint at,
        const uint32_t* red, const uint32_t* green, const uint32_t* blue, const uint32_t* alpha);

    struct Multipliers {
        int red, green, blue, alpha; // 0: all destination, 256: all source
    };
    void Merge(BitmapSurface* source, const IntRect& sourceRect, IntPoint at, const Multipliers& multipliers);

    // What a filter makes of a part of the source, each pixel where CopyPixels would put it.
    enum class Filtered {
        kDone,    // the changed part may lie outside
        kNothing, // there is nothing to filter, or its result would be too large
        kFailed,  // the filter doesn't suit the bitmaps, or there is no memory
    };
    Filtered ApplyFilter(
        const BitmapFilter& filter, BitmapSurface& source, const IntRect& sourceRect, IntPoint at, IntRect& changed);

    void Noise(const IntRect& rect, int seed, int low, int high, int channels, bool grey);

    struct Perlin {
        double baseX, baseY;
        int octaves;
        int seed;
        bool stitch;
        bool fractal;
        int channels;
        bool grey;
        const double* offsetsX; // one for each octave
        const double* offsetsY;
    };
    bool PerlinNoise(const IntRect& rect, const Perlin& noise);

    // Sets so many pixels in an order that looks random; the seed to go on with.
    static int PixelDissolve(BitmapSurface* source, const IntRect& sourceRect, BitmapSurface* destination, IntPoint at,
        int seed, int count, uint32_t color);
    // Stored colours. False when nothing was filled.
    static bool FloodFill(BitmapSurface* surface, const IntRect& rect, int x, int y, uint32_t color, IntRect& changed);
    // Null when they are equal, or differ in size.
    PlayerBitmapData* Compare(PlayerBitmapData& other);
    static void ApplyColorTransform(BitmapSurface* surface, const IntRect& rect, const ColorTransformData& transform);
    // The smallest rectangle, relative to the given one, that holds all pixels whose masked
    // value is (or is not) the colour; 0, 0, 0, 0 without any.
    static bool GetColorBoundsRect(
        BitmapSurface* surface, const IntRect& rect, uint32_t mask, uint32_t color, bool findColor, IntRect& out);

    // Against pixels of at least the alpha; a position is that of the bitmap's top left.
    bool HitTestPoint(int alpha, IntPoint position, IntPoint point) const;
    bool HitTestRect(int alpha, IntPoint position, const IntRect& rect) const;
    bool HitTestBitmap(
        int alpha, IntPoint position, const PlayerBitmapData& other, int otherAlpha, IntPoint otherPosition) const;

    // ---- Drawing. Matrices are in twips, the clip in pixels.

    void DrawBitmapData(PlayerBitmapData& source, DrawTransform& transform, const IntRect& clip, bool smoothing);

    // How the pixels look to fills and filters, while they lie in the surface.
    BitmapImage image;

private:
    struct UserWatch;

    ~PlayerBitmapData();

    void AdoptSurface(BitmapSurface* surface, int ownerKind);
    void DescribeSurface();
    void FreeSurface(BitmapSurface*& surface);
    void ReleaseSharedImage(bool purge);
    void FreePixels(bool purge);
    void UpdateMemoryAccounting();
    void NotifyUsers(const IntRect& rect, bool isReplaced);
    void ForgetUser(BitmapUserHooks* user);
    void DropDeadUsers();
    template <class Visit> void ForEachUser(Visit visit);
    void DropUsers();
    uint32_t* PixelAt(int x, int y) const { return m_pixels + x + ptrdiff_t(y) * m_rowStep; }
    void StorePixel(int x, int y, uint32_t rgb, uint32_t alpha);

    RasterPlayer* m_player;
    Collector* m_collector;
    BitmapSurface* m_surface = nullptr; // locked for good
    BitmapSurface* m_scaledCopy = nullptr;
    BitmapSurface* m_gpuCopy = nullptr;
    bool m_isScaledCopyValid = false;
    bool m_isScaledCopySmooth = false;
    bool m_isGpuCopyValid = false;
    bool m_isScriptLocked = false;
    bool m_isAccounted = false;
    size_t m_accountedBytes = 0;
    PointerHashMap m_users; // how often each shows it
    int m_userCount = 0;
    UserWatch* m_userWatch = nullptr; // while there are any
    int m_references = 1;
    SharedImageRef* m_shared = nullptr;
    uint32_t* m_pixels = nullptr; // (0, 0)
    int m_rowStep = 0;            // in pixels
};
