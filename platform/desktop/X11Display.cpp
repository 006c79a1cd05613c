#include "platform/desktop/ClipRegion.h"
#include "platform/desktop/DisplayLink.h"
#include "platform/desktop/InputDoor.h"
#include "winuser.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <poll.h>
#include <sys/eventfd.h>
#include <thread>
#include <unistd.h>
#include <utility>

#include "platform/desktop/X11Cursors.h"
#include "platform/desktop/X11Keyboard.h"
#include "platform/desktop/X11Screens.h"
#include "platform/desktop/X11Window.h"

#include <X11/extensions/XInput2.h>
#include <X11/extensions/scrnsaver.h>

// The thread that shows the desktop. It alone talks to the server: it brings X
// windows to the state of the desktop's, and hands in what the user does. It never
// waits for the program.

namespace {

using Clock = std::chrono::steady_clock;
constexpr std::chrono::milliseconds kCaretPhase { 500 };
constexpr std::chrono::milliseconds kFocusSettling { 500 };

// A picture of the screen that another thread waits for.
struct ScreenPicture {
    RECT rect;
    uint32_t* pixels;
    bool isDone = false;
    bool hasWorked = false;
};

class X11Display : public DisplayLink {
public:
    X11Display()
        : m_wake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))
        , m_thread([this] { Run(); })
    {
    }
    ~X11Display() override { close(m_wake); }

    void Wake() override
    {
        const uint64_t one = 1;
        [[maybe_unused]] const ssize_t written = write(m_wake, &one, sizeof one);
    }
    bool ReadScreen(const RECT& rect, uint32_t* pixels) override;
    bool HasWindowManager() const override { return m_connection.HasWindowManager(); }
    void Stop() override
    {
        m_isStopping = true;
        Wake();
        m_thread.join();
    }

private:
    void Run();
    void Loop();
    void Sleep();

    // ---- from the desktop
    void TakeUpdate();
    void TakeWindow(const ShownWindow& shown);
    void TakeOrder(const DisplayOrder& order);
    void Activate(X11Window& window, bool isClick);
    void Restack(const DisplayOrder& order, X11Window& window);
    void Drag(const DisplayOrder& order, X11Window& window);
    void Warp(const DisplayOrder& order);
    void FindCursor();
    void HoldMouse(HWND window);
    void SelectTouch(X11Window& window, bool wants);
    void MoveCaret(const DisplayUpdate& update);
    void TakePictures();
    void TakePicture(ScreenPicture& picture);

    // ---- from the server
    void TakeEvent(XEvent& event);
    void TakeWindowEvent(XEvent& event, X11Window& window);
    void TakeMessage(const XClientMessageEvent& event, X11Window& window);
    void TakeRootEvent(const XEvent& event);
    void TakeTouch(XEvent& event);
    void TakeButton(const XButtonEvent& event);
    void NoteFocus(const XFocusChangeEvent& event, X11Window& window);
    void TellFocus();
    void TellPlacements();
    POINT PointOf(int x, int y, unsigned long serial) const;
    HWND WindowUnder(Window id, POINT point) const;

    X11Window* Find(Window id) const;
    X11Window* Find(HWND handle) const;

    const int m_wake;
    std::atomic<bool> m_isStopping = false;

    std::mutex m_picturesLock;
    std::condition_variable m_pictureTaken;
    std::vector<ScreenPicture*> m_pictures;
    bool m_hasEnded = false; // nobody takes pictures any more

    X11Connection m_connection;
    std::unique_ptr<X11Screens> m_screens;
    std::unique_ptr<X11Keyboard> m_keyboard;
    std::unique_ptr<X11Cursors> m_cursors;
    std::vector<std::unique_ptr<X11Window>> m_windows;
    int m_sharedMemoryEvent = 0;

    Window m_focus = 0;         // as the server says
    HWND m_toldFocus = nullptr; // as the desktop believes
    unsigned m_activations = 0; // that led to this belief
    // Until then a request of ours may still be carried out.
    Clock::time_point m_focusSettles = Clock::time_point::min();
    HWND m_held = nullptr; // has the mouse for a menu

    // Moves that the server reported before it carried out a warp.
    struct PendingWarp {
        unsigned long serial;
        POINT by;
    };
    std::vector<PendingWarp> m_warps;
    XClientMessageEvent m_ping {};

    HWND m_caretWindow = nullptr;
    RECT m_caret = {};
    bool m_isCaretOn = false;
    Clock::time_point m_caretTurns;

    std::thread m_thread; // last: it uses all of them
};

// ---- the loop

void X11Display::Run()
{
    if (m_connection.Open()) {
        m_screens = std::make_unique<X11Screens>(m_connection);
        m_screens->Refresh();
        EnterScreens(m_screens->Facts());
        m_keyboard = std::make_unique<X11Keyboard>(m_connection);
        m_cursors = std::make_unique<X11Cursors>(m_connection);
        m_sharedMemoryEvent = m_connection.canShare ? XShmGetEventBase(m_connection.x) + ShmCompletion : 0;
        Loop();
        if (m_connection.isLost)
            EnterDisplayGone();
    } else {
        EnterNoDisplay();
    }
    m_windows.clear();
    m_cursors.reset();
    m_keyboard.reset();
    std::lock_guard hold(m_picturesLock);
    m_hasEnded = true;
    m_pictureTaken.notify_all();
}

void X11Display::Loop()
{
    while (!m_isStopping && !m_connection.isLost) {
        TakeUpdate();
        TakePictures();
        while (!m_connection.isLost && XPending(m_connection.x)) {
            XEvent event;
            XNextEvent(m_connection.x, &event);
            TakeEvent(event);
        }
        TellFocus();
        TellPlacements();
        if (!m_connection.isLost)
            Sleep();
    }
}

void X11Display::Sleep()
{
    XFlush(m_connection.x);
    if (XEventsQueued(m_connection.x, QueuedAlready))
        return;
    Clock::time_point next = m_caretWindow ? m_caretTurns : Clock::time_point::max();
    for (const auto& window : m_windows)
        next = std::min(next, window->NewsAt());
    if (m_focusSettles > Clock::now())
        next = std::min(next, m_focusSettles);
    int timeout = -1;
    if (next != Clock::time_point::max()) {
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(next - Clock::now());
        timeout = int(std::max<int64_t>(left.count(), 0));
    }
    pollfd sources[] = { { ConnectionNumber(m_connection.x), POLLIN, 0 }, { m_wake, POLLIN, 0 } };
    poll(sources, std::size(sources), timeout);
    uint64_t ignored;
    if (sources[1].revents && read(m_wake, &ignored, sizeof ignored) < 0)
        return; // somebody else's wake-up
}

X11Window* X11Display::Find(Window id) const
{
    const auto found = std::ranges::find_if(m_windows, [=](const auto& each) { return each->Id() == id; });
    return found == m_windows.end() ? nullptr : found->get();
}

X11Window* X11Display::Find(HWND handle) const
{
    const auto found = std::ranges::find_if(m_windows, [=](const auto& each) { return each->Handle() == handle; });
    return found == m_windows.end() ? nullptr : found->get();
}

// ---- from the desktop

void X11Display::TakeUpdate()
{
    const DisplayUpdate update = TakeDisplayUpdate();
    for (const HWND destroyed : update.destroyed)
        std::erase_if(m_windows, [=](const auto& window) { return window->Handle() == destroyed; });
    for (const ShownWindow& shown : update.windows)
        TakeWindow(shown);
    if (update.cursorChanged) {
        const Cursor cursor = m_cursors->Choose(update);
        for (const auto& window : m_windows)
            XDefineCursor(m_connection.x, window->Id(), cursor);
    }
    if (update.activations != m_activations) {
        m_activations = update.activations;
        m_toldFocus = update.active;
        m_focusSettles = Clock::now() + kFocusSettling;
    }
    for (const DisplayOrder& order : update.orders)
        TakeOrder(order);
    HoldMouse(update.menuMode);
    MoveCaret(update);
}

void X11Display::TakeWindow(const ShownWindow& shown)
{
    X11Window* window = Find(shown.handle);
    const X11Window* owner = Find(shown.owner);
    const Window ownerId = owner ? owner->Id() : 0;
    if (window && !window->NeedsOther(shown)) {
        window->Update(shown, ownerId, m_screens->Facts());
        if (shown.changes & kStyleChanged)
            SelectTouch(*window, shown.wantsTouch);
        return;
    }
    if (window)
        std::erase_if(m_windows, [=](const auto& each) { return each.get() == window; });
    m_windows.push_back(std::make_unique<X11Window>(m_connection, shown));
    window = m_windows.back().get();
    if (m_cursors->Current())
        XDefineCursor(m_connection.x, window->Id(), m_cursors->Current());
    SelectTouch(*window, shown.wantsTouch);
    ShownWindow whole = shown;
    whole.changes = kEverythingChanged;
    window->Update(whole, ownerId, m_screens->Facts());
}

void X11Display::TakeOrder(const DisplayOrder& order)
{
    switch (order.kind) {
    case DisplayOrder::Warp:
        Warp(order);
        return;
    case DisplayOrder::FindCursor:
        FindCursor();
        return;
    case DisplayOrder::KeepAwake:
        XScreenSaverSuspend(m_connection.x, order.on);
        return;
    case DisplayOrder::UserActive:
        XResetScreenSaver(m_connection.x);
        return;
    default:
        break;
    }
    X11Window* window = Find(order.window);
    if (!window)
        return;
    const X11Atoms& atoms = m_connection.atoms;
    switch (order.kind) {
    case DisplayOrder::Activate:
        Activate(*window, order.on);
        break;
    case DisplayOrder::Restack:
        Restack(order, *window);
        break;
    case DisplayOrder::Move:
    case DisplayOrder::Resize:
        Drag(order, *window);
        break;
    case DisplayOrder::Flash:
        m_connection.AskManager(
            window->Id(), atoms._NET_WM_STATE, order.on, long(atoms._NET_WM_STATE_DEMANDS_ATTENTION));
        break;
    case DisplayOrder::Pong: {
        XEvent answer {};
        answer.xclient = m_ping;
        answer.xclient.window = m_connection.root;
        XSendEvent(
            m_connection.x, m_connection.root, False, SubstructureRedirectMask | SubstructureNotifyMask, &answer);
        break;
    }
    default:
        break;
    }
}

void X11Display::Activate(X11Window& window, bool isClick)
{
    if (!m_connection.HasWindowManager()) {
        // Nobody else gives a window the keyboard.
        XSetInputFocus(m_connection.x, window.Id(), RevertToParent, CurrentTime);
        XRaiseWindow(m_connection.x, window.Id());
    } else if (!isClick && m_focus != window.Id()) {
        constexpr long kFromProgram = 1;
        m_connection.AskManager(window.Id(), m_connection.atoms._NET_ACTIVE_WINDOW, kFromProgram,
            long(m_connection.lastTime), long(m_focus));
    }
}

void X11Display::Restack(const DisplayOrder& order, X11Window& window)
{
    const X11Window* other = Find(order.other);
    XWindowChanges changes {};
    changes.sibling = other ? other->Id() : 0;
    changes.stack_mode = other || order.on ? Below : Above;
    XReconfigureWMWindow(m_connection.x, window.Id(), DefaultScreen(m_connection.x),
        unsigned(CWStackMode | (other ? CWSibling : 0)), &changes);
}

// From here on the window manager moves the window with the mouse.
void X11Display::Drag(const DisplayOrder& order, X11Window& window)
{
    // By edge, as in SC_SIZE: left, right, top, top left, top right, bottom, ...
    constexpr long kDirections[] = { 8, 7, 3, 1, 0, 2, 5, 6, 4 };
    constexpr long kMove = 8;
    constexpr long kFromProgram = 1;
    Window root, child;
    int x, y, insideX, insideY;
    unsigned mask;
    XQueryPointer(m_connection.x, m_connection.root, &root, &child, &x, &y, &insideX, &insideY, &mask);
    const bool isKnown
        = order.kind == DisplayOrder::Resize && order.edge > 0 && order.edge < int(std::size(kDirections));
    XUngrabPointer(m_connection.x, CurrentTime);
    m_connection.AskManager(window.Id(), m_connection.atoms._NET_WM_MOVERESIZE, x, y,
        isKnown ? kDirections[order.edge] : kMove, Button1, kFromProgram);
}

void X11Display::Warp(const DisplayOrder& order)
{
    m_warps.push_back({ NextRequest(m_connection.x), { order.to.x - order.from.x, order.to.y - order.from.y } });
    XWarpPointer(m_connection.x, 0, m_connection.root, 0, 0, 0, 0, order.to.x, order.to.y);
}

void X11Display::FindCursor()
{
    Window root, child;
    int x, y, insideX, insideY;
    unsigned mask;
    if (XQueryPointer(m_connection.x, m_connection.root, &root, &child, &x, &y, &insideX, &insideY, &mask))
        EnterFoundCursor({ x, y });
}

// An open menu sees clicks on other programs, which close it.
void X11Display::HoldMouse(HWND handle)
{
    if (handle == m_held)
        return;
    const X11Window* window = Find(handle);
    if (handle && (!window || !window->IsShown()))
        return; // it comes with one of the next updates
    m_held = handle;
    if (window)
        XGrabPointer(m_connection.x, window->Id(), True,
            ButtonPressMask | ButtonReleaseMask | PointerMotionMask | EnterWindowMask | LeaveWindowMask, GrabModeAsync,
            GrabModeAsync, None, None, CurrentTime);
    else
        XUngrabPointer(m_connection.x, CurrentTime);
}

void X11Display::SelectTouch(X11Window& window, bool wants)
{
    if (!m_screens->TouchOpcode())
        return;
    unsigned char bits[XIMaskLen(XI_LASTEVENT)] = {};
    if (wants) { // else the server makes a mouse of the first finger
        for (const int type : { XI_TouchBegin, XI_TouchUpdate, XI_TouchEnd })
            XISetMask(bits, type);
    }
    XIEventMask mask { XIAllMasterDevices, int(sizeof bits), bits };
    XISelectEvents(m_connection.x, window.Id(), &mask, 1);
}

void X11Display::MoveCaret(const DisplayUpdate& update)
{
    const bool hasMoved = update.caretWindow != m_caretWindow || update.caret.left != m_caret.left
        || update.caret.top != m_caret.top || update.caret.bottom != m_caret.bottom;
    const Clock::time_point now = Clock::now();
    if (!hasMoved && (!m_caretWindow || now < m_caretTurns))
        return;
    m_isCaretOn = hasMoved || !m_isCaretOn;
    m_caretTurns = now + kCaretPhase;
    X11Window* old = Find(m_caretWindow);
    if (old && update.caretWindow != m_caretWindow)
        old->SetCaret({}, false);
    m_caretWindow = update.caretWindow;
    m_caret = update.caret;
    if (X11Window* window = Find(m_caretWindow))
        window->SetCaret(m_caret, m_isCaretOn);
}

// ---- pictures of the screen

bool X11Display::ReadScreen(const RECT& rect, uint32_t* pixels)
{
    ScreenPicture picture { rect, pixels };
    std::unique_lock hold(m_picturesLock);
    m_pictures.push_back(&picture);
    Wake();
    m_pictureTaken.wait(hold, [&] { return picture.isDone || m_hasEnded; });
    return picture.hasWorked;
}

void X11Display::TakePictures()
{
    std::lock_guard hold(m_picturesLock);
    if (m_pictures.empty())
        return;
    for (ScreenPicture* picture : m_pictures) {
        TakePicture(*picture);
        picture->isDone = true;
    }
    m_pictures.clear();
    m_pictureTaken.notify_all();
}

void X11Display::TakePicture(ScreenPicture& picture)
{
    const size_t pitch = size_t(picture.rect.right - picture.rect.left);
    std::fill_n(picture.pixels, pitch * size_t(picture.rect.bottom - picture.rect.top), 0xff000000);
    XWindowAttributes root {};
    XGetWindowAttributes(m_connection.x, m_connection.root, &root);
    const RECT part = Intersection(picture.rect, { 0, 0, root.width, root.height });
    if (IsEmpty(part))
        return;
    XImage* image = XGetImage(m_connection.x, m_connection.root, part.left, part.top, unsigned(part.right - part.left),
        unsigned(part.bottom - part.top), AllPlanes, ZPixmap);
    if (!image)
        return;
    for (int y = part.top; y < part.bottom; y++) {
        uint32_t* row = picture.pixels + size_t(y - picture.rect.top) * pitch - picture.rect.left;
        for (int x = part.left; x < part.right; x++)
            row[x] = 0xff000000 | uint32_t(XGetPixel(image, x - part.left, y - part.top));
    }
    XDestroyImage(image);
    picture.hasWorked = true;
}

// ---- from the server

POINT X11Display::PointOf(int x, int y, unsigned long serial) const
{
    POINT point = { x, y };
    for (const PendingWarp& warp : m_warps) {
        if (serial < warp.serial) { // the mouse went on from where it was before
            point.x += warp.by.x;
            point.y += warp.by.y;
        }
    }
    return point;
}

// While a button is held the window that got the press gets everything.
HWND X11Display::WindowUnder(Window id, POINT point) const
{
    const X11Window* window = Find(id);
    if (window && PtInRect(&window->Rect(), point))
        return window->Handle();
    return TopLevelAt(point);
}

void X11Display::TakeEvent(XEvent& event)
{
    std::erase_if(m_warps, [&](const PendingWarp& warp) { return event.xany.serial > warp.serial; });
    if (m_keyboard->TakeExtension(event))
        return;
    if (event.type == MappingNotify) {
        m_keyboard->TakeMapping(event.xmapping);
    } else if (event.type == GenericEvent) {
        TakeTouch(event);
    } else if (m_sharedMemoryEvent && event.type == m_sharedMemoryEvent) {
        const auto& done = reinterpret_cast<const XShmCompletionEvent&>(event);
        for (const auto& window : m_windows) {
            if (window->OwnsSegment(done.shmseg))
                window->PutDone();
        }
    } else if (event.xany.window == m_connection.root || m_screens->IsChange(event)) {
        TakeRootEvent(event);
    } else if (X11Window* window = Find(event.xany.window)) {
        TakeWindowEvent(event, *window);
    }
}

void X11Display::TakeRootEvent(const XEvent& event)
{
    const bool isProperty = event.type == PropertyNotify;
    // It tells its presence in steps: only the last one counts.
    if (isProperty
        && (!m_connection.HasWindowManager() || event.xproperty.atom == m_connection.atoms._NET_SUPPORTING_WM_CHECK))
        m_connection.FindWindowManager();
    const bool mayMatter = isProperty ? event.xproperty.atom == m_connection.atoms._NET_WORKAREA : true;
    if (mayMatter && m_screens->Refresh())
        EnterScreens(m_screens->Facts());
}

void X11Display::TakeWindowEvent(XEvent& event, X11Window& window)
{
    switch (event.type) {
    case Expose: {
        const XExposeEvent& expose = event.xexpose;
        window.Damage({ expose.x, expose.y, expose.x + expose.width, expose.y + expose.height });
        break;
    }
    case ConfigureNotify:
        window.NoteRect(event.xconfigure);
        break;
    case PropertyNotify:
        if (event.xproperty.atom == m_connection.atoms._NET_WM_STATE
            || event.xproperty.atom == m_connection.atoms.WM_STATE)
            window.NoteState();
        break;
    case ClientMessage:
        TakeMessage(event.xclient, window);
        break;
    case FocusIn:
    case FocusOut:
        NoteFocus(event.xfocus, window);
        break;
    case KeyPress:
    case KeyRelease:
        TellFocus(); // before what is typed there
        m_keyboard->TakeKey(event.xkey, window);
        break;
    case ButtonPress:
    case ButtonRelease:
        TellFocus();
        TakeButton(event.xbutton);
        break;
    case MotionNotify: {
        const XMotionEvent& move = event.xmotion;
        const POINT point = PointOf(move.x_root, move.y_root, move.serial);
        EnterMove(
            WindowUnder(move.window, point), point, m_keyboard->Modifiers(move.state), m_connection.TickOf(move.time));
        break;
    }
    case EnterNotify:
    case LeaveNotify: {
        const XCrossingEvent& crossing = event.xcrossing;
        if (crossing.mode != NotifyNormal)
            break; // a grab began or ended: the mouse is where it was
        const POINT point = PointOf(crossing.x_root, crossing.y_root, crossing.serial);
        EnterMove(event.type == EnterNotify ? window.Handle() : nullptr, point, m_keyboard->Modifiers(crossing.state),
            m_connection.TickOf(crossing.time));
        break;
    }
    }
}

void X11Display::TakeMessage(const XClientMessageEvent& event, X11Window& window)
{
    const X11Atoms& atoms = m_connection.atoms;
    if (event.message_type != atoms.WM_PROTOCOLS)
        return;
    const Atom protocol = Atom(event.data.l[0]);
    if (protocol == atoms.WM_DELETE_WINDOW) {
        EnterClose(window.Handle());
    } else if (protocol == atoms._NET_WM_PING) {
        m_ping = event;
        EnterPing(window.Handle());
    }
}

void X11Display::TakeButton(const XButtonEvent& event)
{
    const POINT point = PointOf(event.x_root, event.y_root, event.serial);
    const HWND under = WindowUnder(event.window, point);
    const BYTE modifiers = m_keyboard->Modifiers(event.state);
    const DWORD time = m_connection.TickOf(event.time);
    const bool isDown = event.type == ButtonPress;
    switch (event.button) {
    case Button1:
        EnterButton(under, point, 0, isDown, modifiers, time);
        break;
    case Button2:
        EnterButton(under, point, 2, isDown, modifiers, time);
        break;
    case Button3:
        EnterButton(under, point, 1, isDown, modifiers, time);
        break;
    case Button4:
    case Button5:
        if (isDown)
            EnterWheel(under, point, event.button == Button4 ? WHEEL_DELTA : -WHEEL_DELTA, modifiers, time);
        break;
    }
}

void X11Display::TakeTouch(XEvent& event)
{
    if (event.xcookie.extension != m_screens->TouchOpcode() || !XGetEventData(m_connection.x, &event.xcookie))
        return;
    const auto& touch = *static_cast<const XIDeviceEvent*>(event.xcookie.data);
    const X11Window* window = Find(touch.event);
    const DWORD phase = touch.evtype == XI_TouchBegin ? TOUCHEVENTF_DOWN
        : touch.evtype == XI_TouchEnd                 ? TOUCHEVENTF_UP
                                                      : TOUCHEVENTF_MOVE;
    if (window)
        EnterTouch(window->Handle(), { LONG(touch.root_x), LONG(touch.root_y) }, DWORD(touch.detail), phase, {},
            m_connection.TickOf(touch.time));
    XFreeEventData(m_connection.x, &event.xcookie);
}

void X11Display::NoteFocus(const XFocusChangeEvent& event, X11Window& window)
{
    if (event.mode == NotifyGrab || event.mode == NotifyUngrab || event.detail == NotifyPointer)
        return; // only the keyboard was borrowed
    if (event.type == FocusIn)
        m_focus = window.Id();
    else if (m_focus == window.Id())
        m_focus = 0;
}

// When the focus goes from one of our windows to another, nobody hears of the moment between.
void X11Display::TellFocus()
{
    const X11Window* window = Find(m_focus);
    const HWND focus = window ? window->Handle() : nullptr;
    const bool mayBeOld = Clock::now() < m_focusSettles;
    if (focus == m_toldFocus || mayBeOld)
        return;
    m_toldFocus = focus;
    m_focusSettles = Clock::time_point::min();
    if (!focus)
        m_keyboard->FocusLost();
    EnterActivation(focus, m_activations, m_connection.TickOf(m_connection.lastTime));
}

void X11Display::TellPlacements()
{
    const Clock::time_point now = Clock::now();
    for (const auto& window : m_windows) {
        if (window->NewsAt() > now)
            continue;
        const X11Placement& news = window->TakeNews();
        EnterPlacement(window->Handle(), news.rect, news.isMinimized, news.isMaximized);
    }
}

} // namespace

std::unique_ptr<DisplayLink> OpenX11Display()
{
    const char* name = getenv("DISPLAY");
    return name && *name ? std::make_unique<X11Display>() : nullptr;
}
