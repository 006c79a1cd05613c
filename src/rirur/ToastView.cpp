#include "rirur/ToastView.h"

#include "rirur/OwnWindow.h"
#include "rirur/ProcessApi.h"
#include "scriptapi/display/ToastHooks.h"

#include "windows.h"

#include <utility>

ToastView::ToastView(const Toast& toast, std::function<void(const char* target)> clicked)
    : m_toast(toast)
    , m_clicked(std::move(clicked))
{
    m_window = MakeOwnWindow({
        .className = u"OrvexParlavoToastWnd",
        .procedure = Procedure,
        .owner = this,
        .extendedStyle = WS_EX_TOOLWINDOW | WS_EX_TOPMOST | WS_EX_NOACTIVATE,
        .place = { 0, 0, kToastWidth, kToastHeight },
        .title = ToUtf16Text(toast.title.Text()).c_str(),
        .classStyle = CS_HREDRAW | CS_VREDRAW,
    });
}

ToastView::~ToastView()
{
    SetWindowLongPtrW(m_window, GWLP_USERDATA, 0);
    DestroyWindow(m_window);
}

void ToastView::Place(int x, int y, int height)
{
    const RECT wanted = { x, y, x + kToastWidth, y + height };
    RECT now;
    if (GetWindowRect(m_window, &now) && EqualRect(&now, &wanted) && IsWindowVisible(m_window))
        return;
    SetWindowPos(m_window, HWND_TOPMOST, x, y, kToastWidth, height, SWP_NOACTIVATE | SWP_SHOWWINDOW);
}

void ToastView::Hide()
{
    ShowWindow(m_window, SW_HIDE);
}

bool ToastView::HasMouse() const
{
    POINT point;
    RECT place;
    return IsWindowVisible(m_window) && GetCursorPos(&point) && GetWindowRect(m_window, &place)
        && PtInRect(&place, point);
}

void ToastView::SetLook(const ToastTheme* theme, bool hasMore)
{
    if (m_look.theme == theme && m_look.hasMore == hasMore)
        return;
    m_look.theme = theme;
    m_look.hasMore = hasMore;
    Repaint();
}

void ToastView::Repaint()
{
    InvalidateRect(m_window, nullptr, TRUE);
}

const char* ToastView::TargetAt(POINT point) const
{
    switch (ToastPartAt(m_toast, point)) {
    case ToastPart::firstButton:
        return "button1";
    case ToastPart::secondButton:
        return "button2";
    case ToastPart::closeBox:
        return "close_button";
    case ToastPart::message:
        return m_toast.isMessageClickable ? "message" : nullptr;
    default:
        return nullptr;
    }
}

void ToastView::Paint()
{
    PAINTSTRUCT paint;
    RECT all;
    GetClientRect(m_window, &all);
    PaintToast(BeginPaint(m_window, &paint), { 0, 0 }, int(all.bottom), m_toast, m_look);
    EndPaint(m_window, &paint);
}

LRESULT CALLBACK ToastView::Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    ToastView* const view = reinterpret_cast<ToastView*>(GetWindowLongPtrW(window, GWLP_USERDATA));
    return view ? view->Handle(message, wParam, lParam) : DefWindowProcW(window, message, wParam, lParam);
}

LRESULT ToastView::Handle(UINT message, WPARAM wParam, LPARAM lParam)
{
    const POINT point = { SHORT(LOWORD(DWORD_PTR(lParam))), SHORT(HIWORD(DWORD_PTR(lParam))) };
    const auto setHot = [this](bool isHot) {
        if (std::exchange(m_look.isMessageHot, isHot) != isHot)
            Repaint();
    };
    switch (message) {
    case WM_PAINT:
        Paint();
        return 0;
    case WM_MOUSEACTIVATE:
        return MA_NOACTIVATE;
    case WM_MOUSEMOVE: {
        TRACKMOUSEEVENT track { sizeof track, TME_LEAVE, m_window, 0 };
        TrackMouseEvent(&track);
        setHot(m_toast.isMessageClickable && ToastPartAt(m_toast, point) == ToastPart::message);
        return 0;
    }
    case WM_MOUSELEAVE:
        setHot(false);
        return 0;
    case WM_LBUTTONDOWN:
        m_pressed = TargetAt(point);
        return 0;
    case WM_LBUTTONUP: {
        const char* const pressed = std::exchange(m_pressed, nullptr);
        if (pressed && pressed == TargetAt(point))
            m_clicked(pressed);
        return 0;
    }
    case WM_CLOSE: // by the window manager
        m_clicked("close_button");
        return 0;
    default:
        return DefWindowProcW(m_window, message, wParam, lParam);
    }
}
