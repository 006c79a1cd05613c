#pragma once

#include "platform/desktop/X11Connection.h"

#include <vector>

// Puts windows into the desktop's tray. One that comes later takes them, too.
class X11Tray {
public:
    explicit X11Tray(X11Connection& connection);

    void Dock(Window icon);
    void TakeEvent(const XEvent& event);
    const std::vector<Window>& Icons() const { return m_icons; }

private:
    Window ParentOf(Window window) const;
    void Offer(Window icon);
    void Send(Window icon);
    void WatchParents(Window icon);

    X11Connection& m_connection;
    const Atom m_selection; // its owner is the tray
    const Atom m_request;
    const Atom m_arrival; // of a new owner
    const Atom m_embedding;
    std::vector<Window> m_icons;
    std::vector<Window> m_leaving; // their frames
};
