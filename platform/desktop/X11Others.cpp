#include "platform/desktop/DisplayLink.h"
#include "platform/kernel/Text.h"

#include <algorithm>
#include <utility>

#include "platform/desktop/X11Others.h"

#include <X11/Xatom.h>

X11Others::X11Others(X11Connection& connection, std::function<HWND(Window)> own)
    : m_connection(connection)
    , m_own(std::move(own))
{
}

void X11Others::TakeEvent(const XEvent& event)
{
    const X11Atoms& atoms = m_connection.atoms;
    if (event.xany.window == m_connection.root) {
        m_hasChanged |= event.type == PropertyNotify
            && (event.xproperty.atom == atoms._NET_CLIENT_LIST_STACKING
                || event.xproperty.atom == atoms._NET_ACTIVE_WINDOW);
        return;
    }
    const auto found = m_watched.find(event.xany.window);
    if (found != m_watched.end())
        found->second.hasChanged = m_hasChanged = true;
}

std::string X11Others::ReadText(Window id, Atom property)
{
    constexpr long kMost = 1024;
    Atom type;
    int format;
    unsigned long count = 0;
    unsigned long left;
    unsigned char* data = nullptr;
    std::string text;
    if (XGetWindowProperty(
            m_connection.x, id, property, 0, kMost, False, AnyPropertyType, &type, &format, &count, &left, &data)
            == Success
        && format == 8)
        text.assign(reinterpret_cast<char*>(data), count);
    if (data)
        XFree(data);
    return text;
}

void X11Others::Read(Window id, OtherWindow& window)
{
    const X11Atoms& atoms = m_connection.atoms;
    Window root, child;
    int x = 0, y = 0;
    unsigned width = 0, height = 0, border, depth;
    if (!XGetGeometry(m_connection.x, id, &root, &x, &y, &width, &height, &border, &depth)
        || !XTranslateCoordinates(m_connection.x, id, root, 0, 0, &x, &y, &child))
        return; // it has just gone
    window.rect = { x, y, x + int(width), y + int(height) };
    const std::string title = ReadText(id, atoms._NET_WM_NAME);
    window.title = ToUtf16(title.empty() ? ReadText(id, XA_WM_NAME) : title);
    const std::string names = ReadText(id, XA_WM_CLASS); // two texts, each with its 0
    const size_t second = std::min(names.find('\0'), names.size() - 1) + 1;
    window.className = ToUtf16(names.substr(second, names.find('\0', second) - second));
    const std::vector<long> process = m_connection.GetNumbers(id, atoms._NET_WM_PID);
    window.processId = process.empty() ? 0 : DWORD(process[0]);

    const auto has = [&](Atom property, std::initializer_list<Atom> wanted) {
        const std::vector<long> values = m_connection.GetNumbers(id, property);
        return std::ranges::any_of(
            wanted, [&](Atom atom) { return std::ranges::find(values, long(atom)) != values.end(); });
    };
    window.isMinimized = has(atoms._NET_WM_STATE, { atoms._NET_WM_STATE_HIDDEN });
    window.isTopmost = has(atoms._NET_WM_STATE, { atoms._NET_WM_STATE_ABOVE });
    window.isTool = has(atoms._NET_WM_WINDOW_TYPE,
        { atoms._NET_WM_WINDOW_TYPE_DESKTOP, atoms._NET_WM_WINDOW_TYPE_DOCK, atoms._NET_WM_WINDOW_TYPE_UTILITY });
}

void X11Others::TellChanges()
{
    if (!std::exchange(m_hasChanged, false))
        return;
    std::vector<long> stack = m_connection.GetNumbers(m_connection.root, m_connection.atoms._NET_CLIENT_LIST_STACKING);
    std::ranges::reverse(stack); // it begins at the bottom
    std::erase_if(
        m_watched, [&](const auto& each) { return std::ranges::find(stack, long(each.first)) == stack.end(); });
    std::vector<OtherWindow> windows;
    for (const long value : stack) {
        const Window id = Window(value);
        if (const HWND own = m_own(id)) {
            windows.push_back({ .own = own });
            continue;
        }
        const auto [place, isNew] = m_watched.try_emplace(id);
        Watched& watched = place->second;
        if (isNew)
            XSelectInput(m_connection.x, id, PropertyChangeMask | StructureNotifyMask);
        if (std::exchange(watched.hasChanged, false))
            Read(id, watched.window);
        watched.window.id = id;
        windows.push_back(watched.window);
    }
    const std::vector<long> active = m_connection.GetNumbers(m_connection.root, m_connection.atoms._NET_ACTIVE_WINDOW);
    EnterOthers(windows, active.empty() ? 0 : unsigned(active[0]));
}
