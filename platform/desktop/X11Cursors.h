#pragma once

#include "platform/desktop/X11Connection.h"

#include <map>

// The server's cursors for those of the desktop.
class X11Cursors {
public:
    explicit X11Cursors(X11Connection& connection)
        : m_connection(connection)
    {
    }
    ~X11Cursors();

    // The one that the windows show from now on; 0: that of the screen.
    Cursor Choose(const DisplayUpdate& update);
    Cursor Current() const { return m_current; }

private:
    Cursor Hidden();
    Cursor Shaped(LONG_PTR shape);
    Cursor Painted(const std::shared_ptr<const IconPicture>& picture);

    X11Connection& m_connection;
    Cursor m_current = 0;
    Cursor m_hidden = 0;
    std::map<LONG_PTR, Cursor> m_shaped;
    std::shared_ptr<const IconPicture> m_picture; // of the painted one
    Cursor m_painted = 0;
};
