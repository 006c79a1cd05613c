#pragma once

#include "platform/desktop/ClipRegion.h"
#include "platform/desktop/Objects.h"
#include "platform/desktop/WindowStore.h"
#include "wingdi.h"

#include <memory>
#include <vector>

// Device contexts, and what can be selected into them.

// A context holds a reference to what it has selected, so a deleted object stays
// alive there.
class GraphicsObject : public DesktopObject {
public:
    using DesktopObject::DesktopObject;
    // What GetObjectW() writes; without room the size that it takes.
    virtual int Describe(int size, void* information) const = 0;

    bool isStock = false; // the system's own: cannot be deleted

protected:
    template <class T> static int CopyDescription(const T& description, int size, void* information)
    {
        if (!information)
            return int(sizeof description);
        if (size <= 0)
            return 0;
        const size_t copied = size_t(size) < sizeof description ? size_t(size) : sizeof description;
        __builtin_memcpy(information, &description, copied);
        return int(copied);
    }
};

class BrushObject : public GraphicsObject {
public:
    static constexpr DesktopType kType = DesktopType::Brush;

    BrushObject(COLORREF colour, bool isHollow)
        : GraphicsObject(kType)
        , colour(colour)
        , isHollow(isHollow)
    {
    }
    int Describe(int size, void* information) const override;

    const COLORREF colour;
    const bool isHollow; // paints nothing
};

class PaletteObject : public GraphicsObject {
public:
    static constexpr DesktopType kType = DesktopType::Palette;

    explicit PaletteObject(std::vector<PALETTEENTRY> entries)
        : GraphicsObject(kType)
        , entries(std::move(entries))
    {
    }
    int Describe(int size, void* information) const override;

    const std::vector<PALETTEENTRY> entries;
};

// 1, 8, 16, 24 or 32 bits a pixel.
class BitmapObject : public GraphicsObject {
public:
    static constexpr DesktopType kType = DesktopType::Bitmap;

    // isSection: the program has the address of the pixels.
    BitmapObject(int width, int height, int bitsPerPixel, bool isTopDown, bool isSection);
    int Describe(int size, void* information) const override;

    bool IsValid() const { return m_memory.Data() != nullptr; }
    int Width() const { return m_width; }
    int Height() const { return m_height; }
    int BitsPerPixel() const { return m_bitsPerPixel; }
    int Pitch() const { return m_pitch; } // of two rows in memory, a multiple of 4
    BYTE* Bits() const { return static_cast<BYTE*>(m_memory.Data()); }
    BYTE* Row(int y) const; // from the top of the picture

    // 0xAARRGGBB; alpha is 0 where the format has none.
    void Read(int x, int y, int count, uint32_t* pixels) const;
    void Write(int x, int y, int count, const uint32_t* pixels);

    std::vector<uint32_t> colours; // of 1 and 8 bits a pixel

private:
    const int m_width;
    const int m_height;
    const int m_bitsPerPixel;
    const int m_pitch;
    const bool m_isTopDown;
    const bool m_isSection;
    PixelMemory m_memory;
};

class ContextObject : public DesktopObject {
public:
    static constexpr DesktopType kType = DesktopType::Context;

    enum class Target {
        Screen,
        Client, // of a window
        Window, // with its menu bar
        Memory, // the selected bitmap
    };

    ContextObject(Target target, HWND window);

    // A selected object with the handle that SelectObject() gives back.
    struct Selection {
        HGDIOBJ handle = nullptr;
        ObjectRef<GraphicsObject> object;
    };

    const Target target;
    const HWND window;
    bool isClipped = false; // to clip, which BeginPaint() sets
    RECT clip = {};
    Selection bitmap;
    Selection brush;
    Selection font;
    Selection palette;
    COLORREF textColour = RGB(0, 0, 0);
    COLORREF backColour = RGB(255, 255, 255);
    int backMode = OPAQUE;
    int stretchMode = BLACKONWHITE;
};

// The bitmap of a new memory context: one pixel, black or white.
constexpr int kStockBitmap = 1000;

HDC OpenPaintContext(HWND window, const RECT& clip);

// The brush of a class or a WM_ERASEBKGND: a handle, or a system colour plus one.
COLORREF BrushColour(HBRUSH brush, bool& isHollow);
COLORREF SystemColour(int index);

constexpr uint32_t PixelOf(COLORREF colour)
{
    return uint32_t(GetRValue(colour)) << 16 | uint32_t(GetGValue(colour)) << 8 | GetBValue(colour);
}
constexpr COLORREF ColourOf(uint32_t pixel)
{
    return RGB(BYTE(pixel >> 16), BYTE(pixel >> 8), BYTE(pixel));
}
