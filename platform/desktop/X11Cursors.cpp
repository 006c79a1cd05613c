#include "platform/desktop/DisplayLink.h"
#include "winuser.h"

#include <algorithm>

#include "platform/desktop/X11Cursors.h"

#include <X11/Xcursor/Xcursor.h>
#include <X11/cursorfont.h>

namespace {

constexpr struct {
    LONG_PTR shape;
    unsigned glyph;
} kShapes[] = {
    { 32512, XC_left_ptr },
    { 32513, XC_xterm },
    { 32514, XC_watch },
    { 32515, XC_crosshair },
    { 32516, XC_center_ptr },
    { 32642, XC_top_left_corner },
    { 32643, XC_top_right_corner },
    { 32644, XC_sb_h_double_arrow },
    { 32645, XC_sb_v_double_arrow },
    { 32646, XC_fleur },
    { 32648, XC_X_cursor },
    { 32649, XC_hand2 },
    { 32650, XC_watch },
    { 32651, XC_question_arrow },
};

} // namespace

X11Cursors::~X11Cursors()
{
    for (const auto& [shape, cursor] : m_shaped)
        XFreeCursor(m_connection.x, cursor);
    for (const Cursor cursor : { m_hidden, m_painted }) {
        if (cursor)
            XFreeCursor(m_connection.x, cursor);
    }
}

Cursor X11Cursors::Choose(const DisplayUpdate& update)
{
    if (update.isCursorHidden)
        m_current = Hidden();
    else if (update.cursorPicture)
        m_current = Painted(update.cursorPicture);
    else
        m_current = Shaped(update.cursorShape);
    return m_current;
}

Cursor X11Cursors::Hidden()
{
    if (!m_hidden) {
        const char nothing = 0;
        const Pixmap empty = XCreateBitmapFromData(m_connection.x, m_connection.root, &nothing, 1, 1);
        XColor black {};
        m_hidden = XCreatePixmapCursor(m_connection.x, empty, empty, &black, &black, 0, 0);
        XFreePixmap(m_connection.x, empty);
    }
    return m_hidden;
}

// The library takes these from the user's theme.
Cursor X11Cursors::Shaped(LONG_PTR shape)
{
    Cursor& cursor = m_shaped[shape];
    if (!cursor) {
        const auto found = std::ranges::find(kShapes, shape, [](const auto& each) { return each.shape; });
        cursor = XCreateFontCursor(m_connection.x, found == std::end(kShapes) ? XC_left_ptr : found->glyph);
    }
    return cursor;
}

Cursor X11Cursors::Painted(const std::shared_ptr<const IconPicture>& picture)
{
    if (picture == m_picture && m_painted)
        return m_painted;
    if (m_painted)
        XFreeCursor(m_connection.x, m_painted); // windows that still show it keep it
    m_picture = picture;
    XcursorImage* image = XcursorImageCreate(picture->width, picture->height);
    image->xhot = XcursorDim(std::clamp<int>(picture->hotspot.x, 0, picture->width - 1));
    image->yhot = XcursorDim(std::clamp<int>(picture->hotspot.y, 0, picture->height - 1));
    std::ranges::transform(picture->pixels, image->pixels, [](uint32_t pixel) {
        const uint32_t alpha = pixel >> 24;
        const auto part = [=](int shift) { return ((pixel >> shift & 255) * alpha + 127) / 255 << shift; };
        return alpha << 24 | part(16) | part(8) | part(0);
    });
    m_painted = XcursorImageLoadCursor(m_connection.x, image);
    XcursorImageDestroy(image);
    return m_painted;
}
