#include "rirur/CaptionButtons.h"

#include "rirur/ScreenShare.h"
#include "rirur/ShareMenu.h"

#include "windows.h"

#include <algorithm>

static constexpr int kHeight = 18;
static constexpr int kArrowWidth = 20;
static constexpr int kSystemButtons = 84; // what the window manager has at the right end
static constexpr int kMargin = 2;

static HFONT CaptionFont()
{
    static const HFONT s_font = [] {
        LOGFONTW font {};
        font.lfHeight = -11;
        font.lfWeight = FW_BOLD;
        font.lfCharSet = DEFAULT_CHARSET;
        std::copy_n(u"Verdana", 8, font.lfFaceName);
        return CreateFontIndirectW(&font);
    }();
    return s_font;
}

class CaptionButtons::Button {
public:
    Button(ScreenShare& share, HWND shared)
        : m_share(share)
        , m_shared(shared)
    {
        constexpr char16_t kClass[] = u"CaptionButton";
        WNDCLASSEXW windowClass {};
        windowClass.cbSize = sizeof windowClass;
        windowClass.lpfnWndProc = Procedure;
        windowClass.hInstance = GetModuleHandleW(nullptr);
        windowClass.hCursor = LoadCursorW(nullptr, IDC_ARROW);
        windowClass.lpszClassName = kClass;
        RegisterClassExW(&windowClass);
        m_window = CreateWindowExW(WS_EX_NOACTIVATE | WS_EX_TOOLWINDOW, kClass, u"", WS_POPUP, 0, 0, 1, 1, nullptr,
            nullptr, windowClass.hInstance, nullptr);
        SetWindowLongPtrW(m_window, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(this));
    }
    ~Button()
    {
        SetWindowLongPtrW(m_window, GWLP_USERDATA, 0);
        DestroyWindow(m_window);
    }
    Button(const Button&) = delete;
    Button& operator=(const Button&) = delete;

    HWND Window() const { return m_window; }

    void Follow(bool isShared)
    {
        WINDOWINFO facts {};
        facts.cbSize = sizeof facts;
        if (!GetWindowInfo(m_shared, &facts))
            return;
        if (m_isShared != isShared)
            InvalidateRect(m_window, nullptr, TRUE);
        m_isShared = isShared;
        const RECT& frame = facts.rcWindow;
        const int caption = facts.rcClient.top - frame.top;
        const int height = std::min(kHeight, caption - kMargin);
        const int width = MeasureWidth();
        const RECT place = { frame.right - kSystemButtons - width, frame.top + (caption - height) / 2,
            frame.right - kSystemButtons, frame.top + (caption + height) / 2 };
        const bool hasRoom = height >= 10 && place.left > frame.left + kSystemButtons;
        if (!hasRoom) {
            ShowWindow(m_window, SW_HIDE);
            return;
        }
        const HWND above = GetWindow(m_shared, GW_HWNDPREV);
        const UINT order = above == m_window ? SWP_NOZORDER : 0;
        RECT now;
        GetWindowRect(m_window, &now);
        if (order && EqualRect(&now, &place) && IsWindowVisible(m_window))
            return;
        SetWindowPos(m_window, above, place.left, place.top, place.right - place.left, place.bottom - place.top,
            order | SWP_NOACTIVATE | SWP_SHOWWINDOW);
    }

private:
    static LRESULT CALLBACK Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
    {
        Button* const button = reinterpret_cast<Button*>(GetWindowLongPtrW(window, GWLP_USERDATA));
        switch (button ? message : WM_NULL) {
        case WM_PAINT:
            button->Paint();
            return 0;
        case WM_MOUSEACTIVATE:
            return MA_NOACTIVATE;
        case WM_LBUTTONDOWN:
            button->Press(SHORT(LOWORD(DWORD_PTR(lParam))));
            return 0;
        default:
            return DefWindowProcW(window, message, wParam, lParam);
        }
    }

    const char16_t* Label() const { return m_isShared ? u"Stop Sharing" : u"Start Sharing"; }

    int MeasureWidth()
    {
        if (m_width == 0) {
            const HDC dc = GetDC(m_window);
            SelectObject(dc, CaptionFont());
            RECT text = {};
            DrawTextW(dc, u"Start Sharing", -1, &text, DT_SINGLELINE | DT_CALCRECT);
            ReleaseDC(m_window, dc);
            m_width = text.right + 12 + kArrowWidth;
        }
        return m_width;
    }

    void Paint()
    {
        PAINTSTRUCT paint;
        const HDC dc = BeginPaint(m_window, &paint);
        RECT all;
        GetClientRect(m_window, &all);
        const HBRUSH ground = CreateSolidBrush(m_isShared ? RGB(192, 57, 43) : RGB(39, 110, 70));
        FillRect(dc, &all, ground);
        DeleteObject(ground);
        SelectObject(dc, CaptionFont());
        SetBkMode(dc, TRANSPARENT);
        SetTextColor(dc, RGB(255, 255, 255));
        RECT label = { 6, 0, all.right - kArrowWidth, all.bottom };
        DrawTextW(dc, Label(), -1, &label, DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX);
        const HBRUSH white = CreateSolidBrush(RGB(255, 255, 255));
        for (int i = 0; i < 4; i++) { // an arrow downwards
            const int middle = all.right - kArrowWidth / 2;
            const int top = all.bottom / 2 - 2 + i;
            const RECT row = { middle - 3 + i, top, middle + 4 - i, top + 1 };
            FillRect(dc, &row, white);
        }
        DeleteObject(white);
        EndPaint(m_window, &paint);
    }

    // Whatever is chosen may end the share, and this button with it.
    void Press(int x)
    {
        ScreenShare& share = m_share;
        const HWND shared = m_shared;
        if (x >= m_width - kArrowWidth) {
            RECT place;
            GetWindowRect(m_window, &place);
            const int command = AskShareMenu(share, m_window, { place.left, place.bottom + 1 }, shared, m_isShared);
            DoShareCommand(share, command, shared);
        } else if (m_isShared) {
            share.EndByUser();
        } else {
            share.Windows().Include(shared);
        }
    }

    ScreenShare& m_share;
    const HWND m_shared;
    HWND m_window;
    int m_width = 0;
    bool m_isShared = true;
};

CaptionButtons::CaptionButtons(ScreenShare& share)
    : m_share(share)
{
}

CaptionButtons::~CaptionButtons() = default;

void CaptionButtons::Clear()
{
    m_buttons.clear();
}

void CaptionButtons::Follow(const std::vector<SharedWindows::Entry>& seen)
{
    constexpr LONG_PTR kCaption = WS_CAPTION | WS_SYSMENU;
    const auto find = [&](HWND window) {
        return std::find_if(seen.begin(), seen.end(), [=](const auto& entry) { return entry.window == window; });
    };
    std::erase_if(m_buttons, [&](const auto& each) { return find(each.first) == seen.end(); });
    for (const SharedWindows::Entry& entry : seen) {
        const bool hasButton = m_buttons.contains(entry.window);
        if (!hasButton
            && (!entry.isShared || entry.window == m_share.Windows().PlayerWindow()
                || (GetWindowLongPtrW(entry.window, GWL_STYLE) & kCaption) != kCaption))
            continue;
        std::unique_ptr<Button>& button = m_buttons[entry.window];
        if (!button)
            button = std::make_unique<Button>(m_share, entry.window);
        button->Follow(entry.isShared);
    }
}
