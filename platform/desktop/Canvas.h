#pragma once

#include "platform/desktop/DeviceContext.h"

// The pixels of a device context, for the length of one drawing call. Each call
// makes one, so windows may move or go between two of them. Nothing may run
// callbacks while it lives.
//
// All coordinates are the context's; what lies outside of Clip() is not drawn.
class Canvas {
public:
    explicit Canvas(ContextObject& context);
    ~Canvas(); // notes what was drawn
    Canvas(const Canvas&) = delete;
    Canvas& operator=(const Canvas&) = delete;

    // Rectangles that do not overlap; none when nothing of the context can be seen.
    const std::vector<RECT>& Clip() const { return m_clip.Rects(); }

    void Fill(const RECT& rect, uint32_t pixel);
    // One row.
    void Write(int x, int y, int count, const uint32_t* pixels);
    void Read(int x, int y, int count, uint32_t* pixels) const; // 0 outside
    // The pixels of one row in place; null unless all of them can be seen, as 32 bits each.
    const uint32_t* Peek(int x, int y, int count) const;
    // A rectangle of a memory bitmap in place, to write to, and the distance of its rows; null
    // unless all of it lies there as 32 bits each, the top row first.
    uint32_t* Rows(const RECT& rect, size_t& pitch) const;
    // Whether both draw on the same pixels.
    bool Overlaps(const Canvas& other) const;
    // Covers pixels with a colour, 0 not at all, 255 wholly: how text is drawn.
    void Blend(int x, int y, int width, int height, const uint8_t* coverage, int pitch, COLORREF colour);

private:
    // Null unless the pixels lie there as 32 bits each.
    uint32_t* Direct(int x, int y) const;
    // Calls draw(x, y, count) for each visible part of a rectangle's rows.
    template <class Draw> void ForEachSpan(const RECT& rect, Draw draw);

    ContextObject& m_context;
    ClipRegion m_clip;
    POINT m_origin = {}; // of the context in the store
    std::shared_ptr<WindowStore> m_store;
    ObjectRef<BitmapObject> m_bitmap;
    RECT m_drawn = {};
};
