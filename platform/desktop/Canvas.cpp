#include "platform/desktop/Canvas.h"

#include "platform/desktop/Desktop.h"
#include "platform/desktop/Display.h"
#include "platform/desktop/Guests.h"

#include <algorithm>

Canvas::Canvas(ContextObject& context)
    : m_context(context)
{
    if (context.target == ContextObject::Target::Memory) {
        if (!context.bitmap.object)
            return;
        context.bitmap.object->AddRef();
        m_bitmap = ObjectRef<BitmapObject>(static_cast<BitmapObject*>(context.bitmap.object.Get()));
        m_clip = ClipRegion({ 0, 0, m_bitmap->Width(), m_bitmap->Height() });
        return;
    }
    if (context.target == ContextObject::Target::Screen)
        return; // can only be read (ReadScreen)

    DesktopAccess desktop;
    DesktopWindow* window = desktop->Known(context.window);
    if (!window)
        return;
    const bool isWhole = context.target == ContextObject::Target::Window;
    if (window->IsForeign()) {
        m_store = isWhole ? CaptionOf(*window) : nullptr;
        if (m_store) // which may still have the size that the window had before
            m_clip = ClipRegion({ 0, 0, std::min(window->Width(), m_store->Width()),
                std::min(int(window->client.top), m_store->Height()) });
        return;
    }
    m_store = TopLevelOf(*window).store;
    if (!m_store)
        return;
    m_origin = StoreOrigin(*window);
    if (isWhole)
        m_origin = { m_origin.x - window->client.left, m_origin.y - window->client.top };
    m_clip = VisibleRegion(*window, isWhole);
    m_clip.Intersect({ 0, 0, m_store->Width(), m_store->Height() });
    m_clip.Move(-m_origin.x, -m_origin.y);
    if (context.isClipped)
        m_clip.Intersect(context.clip);
}

Canvas::~Canvas()
{
    if (IsEmpty(m_drawn) || !m_store)
        return;
    DesktopAccess desktop;
    DesktopWindow* window = desktop->Known(m_context.window);
    if (window && CaptionOf(*window) == m_store)
        CaptionDrawn(*desktop, *window, m_drawn);
    else if (window && !window->IsForeign())
        AddDamage(TopLevelOf(*window), Moved(m_drawn, m_origin.x, m_origin.y));
}

uint32_t* Canvas::Direct(int x, int y) const
{
    if (m_store)
        return m_store->Row(y + m_origin.y) + x + m_origin.x;
    if (m_bitmap->BitsPerPixel() == 32)
        return reinterpret_cast<uint32_t*>(m_bitmap->Row(y)) + x;
    return nullptr;
}

template <class Draw> void Canvas::ForEachSpan(const RECT& rect, Draw draw)
{
    for (const RECT& clip : Clip()) {
        const RECT part = Intersection(rect, clip);
        for (int y = part.top; y < part.bottom; y++)
            draw(part.left, y, part.right - part.left);
        m_drawn = Union(m_drawn, part);
    }
}

void Canvas::Fill(const RECT& rect, uint32_t pixel)
{
    std::vector<uint32_t> row;
    ForEachSpan(rect, [&](int x, int y, int count) {
        if (uint32_t* pixels = Direct(x, y)) {
            std::fill_n(pixels, count, pixel);
            return;
        }
        row.assign(size_t(count), pixel);
        m_bitmap->Write(x, y, count, row.data());
    });
}

void Canvas::Write(int x, int y, int count, const uint32_t* pixels)
{
    ForEachSpan({ x, y, x + count, y + 1 }, [&](int left, int row, int length) {
        const uint32_t* from = pixels + (left - x);
        if (uint32_t* to = Direct(left, row))
            std::copy_n(from, length, to);
        else
            m_bitmap->Write(left, row, length, from);
    });
}

void Canvas::Read(int x, int y, int count, uint32_t* pixels) const
{
    std::fill_n(pixels, count, 0);
    for (const RECT& clip : Clip()) {
        const RECT part = Intersection({ x, y, x + count, y + 1 }, clip);
        const int length = part.right - part.left;
        if (length == 0)
            continue;
        if (const uint32_t* from = Direct(part.left, y))
            std::copy_n(from, length, pixels + (part.left - x));
        else
            m_bitmap->Read(part.left, y, length, pixels + (part.left - x));
    }
}

const uint32_t* Canvas::Peek(int x, int y, int count) const
{
    for (const RECT& clip : Clip()) {
        if (x >= clip.left && x + count <= clip.right && y >= clip.top && y < clip.bottom)
            return Direct(x, y);
    }
    return nullptr;
}

uint32_t* Canvas::Rows(const RECT& rect, size_t& pitch) const
{
    if (!m_bitmap || m_bitmap->BitsPerPixel() != 32 || !Peek(rect.left, rect.top, rect.right - rect.left)
        || !Peek(rect.left, rect.bottom - 1, rect.right - rect.left) || m_bitmap->Row(0) != m_bitmap->Bits())
        return nullptr;
    pitch = size_t(m_bitmap->Pitch()) / 4;
    return Direct(rect.left, rect.top);
}

bool Canvas::Overlaps(const Canvas& other) const
{
    return m_store == other.m_store && m_bitmap.Get() == other.m_bitmap.Get();
}

// Each channel is (under * (255 - part) + over * part) / 255, rounded. Two at a time.
static uint32_t Mix(uint32_t under, uint32_t over, uint32_t part)
{
    const auto mixTwo = [part](uint32_t u, uint32_t o) {
        constexpr uint32_t kTwo = 0x00ff00ff;
        const uint32_t sums = (u & kTwo) * (255 - part) + (o & kTwo) * part + 0x007f007f;
        return (sums + (sums >> 8 & kTwo) + 0x00010001) >> 8 & kTwo;
    };
    return mixTwo(under >> 8, over >> 8) << 8 | mixTwo(under, over);
}

void Canvas::Blend(int x, int y, int width, int height, const uint8_t* coverage, int pitch, COLORREF colour)
{
    const uint32_t pixel = PixelOf(colour) & 0xffffff;
    std::vector<uint32_t> row; // of a bitmap that has no such pixels
    ForEachSpan({ x, y, x + width, y + height }, [&](int left, int line, int count) {
        const uint8_t* part = coverage + size_t(line - y) * pitch + (left - x);
        uint32_t* direct = Direct(left, line);
        if (!direct) {
            row.resize(size_t(count));
            m_bitmap->Read(left, line, count, row.data());
        }
        uint32_t* const pixels = direct ? direct : row.data();
        for (int i = 0; i < count; i++) {
            if (part[i] != 0)
                pixels[i] = Mix(pixels[i], (pixels[i] & 0xff000000) | pixel, part[i]);
        }
        if (!direct)
            m_bitmap->Write(left, line, count, pixels);
    });
}
