#include "platform/desktop/DisplayLink.h"

#include <algorithm>
#include <string>

#include "platform/desktop/X11Tray.h"

static Atom NameAtom(const X11Connection& connection, const std::string& name)
{
    return XInternAtom(connection.x, name.c_str(), False);
}

X11Tray::X11Tray(X11Connection& connection)
    : m_connection(connection)
    , m_selection(NameAtom(connection, "_NET_SYSTEM_TRAY_S" + std::to_string(DefaultScreen(connection.x))))
    , m_request(NameAtom(connection, "_NET_SYSTEM_TRAY_OPCODE"))
    , m_arrival(NameAtom(connection, "MANAGER"))
    , m_embedding(NameAtom(connection, "_XEMBED_INFO"))
{
}

void X11Tray::Send(Window icon)
{
    constexpr long kDock = 0;
    const Window tray = XGetSelectionOwner(m_connection.x, m_selection);
    if (!tray)
        return;
    // The tray shows it again. To some, icons that are there already have no size.
    XWithdrawWindow(m_connection.x, icon, DefaultScreen(m_connection.x));
    XEvent event {};
    event.xclient.type = ClientMessage;
    event.xclient.window = tray;
    event.xclient.message_type = m_request;
    event.xclient.format = 32;
    event.xclient.data.l[0] = CurrentTime;
    event.xclient.data.l[1] = kDock;
    event.xclient.data.l[2] = long(icon);
    XSendEvent(m_connection.x, tray, False, NoEventMask, &event);
}

void X11Tray::Dock(Window icon)
{
    constexpr long kVersion = 0, kMapped = 1;
    m_connection.SetNumbers(icon, m_embedding, m_embedding, { kVersion, kMapped });
    if (std::ranges::find(m_icons, icon) == m_icons.end())
        m_icons.push_back(icon);
    Send(icon);
}

void X11Tray::TakeEvent(const XEvent& event)
{
    if (event.type == DestroyNotify)
        std::erase(m_icons, event.xdestroywindow.window);
    const bool hasCome = event.type == ClientMessage && event.xclient.message_type == m_arrival
        && Atom(event.xclient.data.l[1]) == m_selection;
    for (const Window icon : m_icons) {
        if (hasCome)
            Send(icon);
    }
}
