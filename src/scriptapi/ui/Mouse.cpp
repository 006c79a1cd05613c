#include "scriptapi/ui/Mouse.h"

#include "swf/Geometry.h"
#include "player/CorePlayer.h"
#include "raster/BitmapDataLink.h"
#include "scriptapi/display/BitmapData.h"
#include "vm/String.h"
#include "vmlib/ArrayObject.h"

#include <cmath>

// As CorePlayer::cursorType counts them.
static constexpr EnumName kCursors[] = { { "auto", 0 }, { "arrow", 1 }, { "button", 2 }, { "hand", 3 }, { "ibeam", 4 },
    { "automatic", 5 }, { "cross", 6 }, { "wait", 7 }, { "sizeAll", 8 }, { "sizeHorizontal", 9 },
    { "sizeVertical", 10 }, { "sizeTRBL", 11 }, { "sizeTLBR", 12 }, { nullptr, 0 } };
static constexpr int kDrawn = 15;

MouseClass::~MouseClass()
{
    while (DrawnCursor* const cursor = m_cursors) {
        m_cursors = cursor->next;
        delete cursor;
    }
}

void MouseClass::hide()
{
    if (player()->hideBlock)
        player()->hidePending = true;
    else
        player()->cursorHidden = true;
    showNow();
}

void MouseClass::show()
{
    player()->cursorHidden = player()->hidePending = false;
    showNow();
}

// Other cursors change with the next move of the mouse.
void MouseClass::showNow()
{
    if (m_current && !player()->cursorHidden)
        player()->SetCursorIfChanged(m_current->handles[0]);
}

DrawnCursor** MouseClass::find(const String* name)
{
    DrawnCursor** link = &m_cursors;
    while (*link && !(*link)->name.Equals(Utf8StringCopy(name).c_str()))
        link = &(*link)->next;
    return link;
}

String* MouseClass::get_cursor()
{
    return m_current ? core()->internStringUTF8(m_current->name.Text(), m_current->name.Length())
                     : toplevel()->lookupEnumName(kCursors, "cursor", player()->cursorType);
}

void MouseClass::set_cursor(String* name)
{
    toplevel()->checkNullArgument(name, "cursor");
    DrawnCursor* const drawn = *find(name);
    player()->cursorType = drawn ? kDrawn : toplevel()->lookupEnumValue(kCursors, "cursor", name);
    m_current = drawn;
    showNow();
}

void MouseClass::_register(String* name, ArrayObject* pictures, double hotX, double hotY, double)
{
    constexpr int kSize = 32;
    toplevel()->checkNullArgument(name, "name");
    const uint32_t count = pictures->getLength();
    if (count == 0)
        toplevel()->throwArgumentErrorNamed(2008, "cursorData");
    if (!(hotX >= 0 && hotX < kSize && hotY >= 0 && hotY < kSize))
        toplevel()->throwArgumentErrorNamed(2008, "hotSpot");
    const auto pictureAt = [&](uint32_t i) {
        const Atom element = pictures->getPropertyByIndex(i);
        return element.isObject() ? dynamic_cast<BitmapDataObject*>(element.object()) : nullptr;
    };
    for (uint32_t i = 0; i < count; i++) {
        BitmapDataObject* const picture = pictureAt(i);
        if (!picture || picture->get_width() > kSize || picture->get_height() > kSize)
            toplevel()->throwArgumentErrorNamed(2004, "cursorData");
    }
    unregisterCursor(name);
    auto* const cursor = new DrawnCursor;
    cursor->name = Utf8StringCopy(name).c_str();
    cursor->handles = static_cast<void**>(FixedNewArray(count, sizeof(void*)));
    cursor->count = int(count);
    for (uint32_t i = 0; i < count; i++)
        cursor->handles[i] = player()->CursorFromBitmap({ int(hotX), int(hotY) }, pictureAt(i)->bitmap());
    cursor->next = m_cursors;
    m_cursors = cursor;
}

void MouseClass::unregisterCursor(String* name)
{
    toplevel()->checkNullArgument(name, "name");
    DrawnCursor** const link = find(name);
    DrawnCursor* const cursor = *link;
    if (!cursor)
        return;
    if (cursor == m_current) {
        m_current = nullptr;
        player()->cursorType = 0;
    }
    *link = cursor->next;
    delete cursor;
}
