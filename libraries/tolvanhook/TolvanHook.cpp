#include "libraries/tolvanhook/TolvanHook.h"

#include "libraries/tolvanhook/CaptionButton.h"
#include "libraries/tolvanhook/CaptionMenu.h"

#include "windows.h"

#include <atomic>
#include <iterator>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

namespace {

enum HookRequest : WPARAM { kSubclass = 4374, kUnsubclass = 4376 }; // with the message "MSG_HOOK"

struct {
    std::atomic<HWND> mainWindow = nullptr;
    std::atomic<int> shareState = kCaptionsSharing;
    std::atomic<bool> isWindowItemGrey = false;
    std::atomic<bool> hasPauseItem = true;
} s_shared;

// A window that has the button.
struct SubclassData {
    WNDPROC savedProc = nullptr; // before ours
    HHOOK hook = nullptr;
    bool isShared = true;
};

// Copies go in and out: the window may lose its button while it handles a message.
class SubclassRecords {
public:
    std::optional<SubclassData> Find(HWND window)
    {
        const std::lock_guard hold(m_lock);
        const auto found = m_records.find(window);
        return found == m_records.end() ? std::nullopt : std::optional(found->second);
    }
    void Add(HWND window, const SubclassData& data)
    {
        const std::lock_guard hold(m_lock);
        m_records[window] = data;
    }
    std::optional<SubclassData> Take(HWND window)
    {
        const std::lock_guard hold(m_lock);
        const auto node = m_records.extract(window);
        return node ? std::optional(node.mapped()) : std::nullopt;
    }
    void SetShared(HWND window, bool isShared)
    {
        const std::lock_guard hold(m_lock);
        const auto found = m_records.find(window);
        if (found != m_records.end())
            found->second.isShared = isShared;
    }
    std::vector<HWND> Windows()
    {
        const std::lock_guard hold(m_lock);
        std::vector<HWND> windows;
        for (const auto& [window, data] : m_records)
            windows.push_back(window);
        return windows;
    }

private:
    std::mutex m_lock;
    std::map<HWND, SubclassData> m_records;
};

SubclassRecords& Records()
{
    static SubclassRecords* records = new SubclassRecords; // windows outlive the end of the program
    return *records;
}

UINT HookMessage()
{
    static const UINT s_message = RegisterWindowMessageW(u"MSG_HOOK");
    return s_message;
}

void SendCopyDataToMainWindow(CaptionCommand command, HWND window)
{
    COPYDATASTRUCT data { command, 0, nullptr };
    if (const HWND main = s_shared.mainWindow)
        SendMessageW(main, WM_COPYDATA, reinterpret_cast<WPARAM>(window), reinterpret_cast<LPARAM>(&data));
}

void Redraw(HWND window)
{
    RECT button;
    const std::optional<SubclassData> data = Records().Find(window);
    if (data && GetCaptionButtonRect(window, button))
        DrawCaptionButton(window, button, data->isShared);
}

// ---- what the user does

void ShowHookMenu(HWND window, const RECT& button, bool isShared)
{
    RECT rect;
    GetWindowRect(window, &rect);
    const CaptionMenuFacts facts = { isShared, s_shared.shareState, s_shared.hasPauseItem, s_shared.isWindowItemGrey };
    const int command = AskCaptionMenu(window, { rect.left + button.left, rect.top + button.bottom + 1 }, facts);
    if (command == kCaptionStopWindow || command == kCaptionShareWindow)
        Records().SetShared(window, command == kCaptionShareWindow);
    if (command)
        SendCopyDataToMainWindow(CaptionCommand(command), command == kCaptionStop ? nullptr : window);
}

LRESULT HandleButton(const SubclassData& data, HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    RECT rect, button;
    const auto pass = [=] { return CallWindowProcW(data.savedProc, window, message, wParam, lParam); };
    if (wParam != HTCAPTION || !GetWindowRect(window, &rect) || !GetCaptionButtonRect(window, button))
        return pass();
    const POINT point = { SHORT(LOWORD(DWORD_PTR(lParam))) - rect.left, SHORT(HIWORD(DWORD_PTR(lParam))) - rect.top };
    if (!PtInRect(&button, point))
        return pass();
    const bool isInArrow = point.x >= button.right - kCaptionArrowWidth;
    if (data.isShared && !isInArrow) {
        SendCopyDataToMainWindow(kCaptionStop, nullptr);
        return 0;
    }
    const LRESULT result = message == WM_NCLBUTTONDOWN ? pass() : 0;
    if (isInArrow) {
        ShowHookMenu(window, button, data.isShared);
    } else {
        Records().SetShared(window, true);
        SendCopyDataToMainWindow(kCaptionShareWindow, window);
    }
    Redraw(window);
    return result;
}

// ---- procedures

void UnSubclassWindow(HWND window)
{
    const std::optional<SubclassData> data = Records().Take(window);
    if (!data)
        return;
    if (IsWindow(window)) {
        SetWindowLongPtrW(window, GWLP_WNDPROC, reinterpret_cast<LONG_PTR>(data->savedProc));
        SendMessageW(window, WM_NCPAINT, 1, 0);
    }
    UnhookWindowsHookEx(data->hook);
}

LRESULT CALLBACK WindowProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    const std::optional<SubclassData> data = Records().Find(window);
    if (!data)
        return 0;
    if (s_shared.shareState == kCaptionsOff) {
        UnSubclassWindow(window);
        return 0;
    }
    if (message == WM_NCLBUTTONDOWN || message == WM_NCLBUTTONDBLCLK)
        return HandleButton(*data, window, message, wParam, lParam);
    const LRESULT result = CallWindowProcW(data->savedProc, window, message, wParam, lParam);
    switch (message) {
    case WM_ACTIVATE:
    case WM_DISPLAYCHANGE:
    case WM_NCACTIVATE:
    case WM_NCPAINT:
    case WM_SETTEXT:
    case WM_WINDOWPOSCHANGED:
        if (!IsIconic(window))
            Redraw(window);
        break;
    }
    return result;
}

void SubclassWindow(HWND window, HHOOK hook)
{
    WCHAR first[2];
    const LONG_PTR style = GetWindowLongPtrW(window, GWL_STYLE);
    if ((style & WS_CAPTION) != WS_CAPTION || GetWindowLongPtrW(window, GWL_EXSTYLE) & WS_EX_TOOLWINDOW
        || GetWindowTextW(window, first, int(std::size(first))) <= 0 || first[0] == u'#' || Records().Find(window))
        return;
    const auto procedure = reinterpret_cast<WNDPROC>(GetWindowLongPtrW(window, GWLP_WNDPROC));
    Records().Add(window, { procedure, hook });
    SetWindowLongPtrW(window, GWLP_WNDPROC, reinterpret_cast<LONG_PTR>(WindowProc));
    Redraw(window);
}

LRESULT CALLBACK TolvanWindowCaptionHookProc(int code, WPARAM wParam, LPARAM lParam)
{
    const auto* const sent = reinterpret_cast<const CWPRETSTRUCT*>(lParam);
    if (code == HC_ACTION && sent->message == HookMessage()) {
        if (sent->wParam == kSubclass)
            SubclassWindow(sent->hwnd, reinterpret_cast<HHOOK>(sent->lParam));
        else if (sent->wParam == kUnsubclass)
            UnSubclassWindow(sent->hwnd);
    }
    return CallNextHookEx(nullptr, code, wParam, lParam);
}

} // namespace

// ---- for the program

void TolvanSetGlobalScreenShareState(int state)
{
    s_shared.shareState = state;
    if (state != kCaptionsOff)
        return;
    for (const HWND window : Records().Windows())
        PostMessageW(window, WM_NULL, 0, 0);
}

HWND TolvanSetMainWindow(HWND window)
{
    return s_shared.mainWindow.exchange(window);
}

BOOL TolvanSetHookWindow(HWND window, BOOL thisWindowItemGreyed, BOOL pauseItemShown)
{
    s_shared.isWindowItemGrey = thisWindowItemGreyed;
    s_shared.hasPauseItem = pauseItemShown;
    // 0 would stand for every thread.
    const DWORD thread = GetWindowThreadProcessId(window, nullptr);
    const HHOOK hook
        = thread ? SetWindowsHookExW(WH_CALLWNDPROCRET, TolvanWindowCaptionHookProc, nullptr, thread) : nullptr;
    if (!hook)
        return FALSE;
    SendMessageW(window, HookMessage(), kSubclass, reinterpret_cast<LPARAM>(hook));
    if (Records().Find(window))
        return TRUE;
    UnhookWindowsHookEx(hook);
    return FALSE;
}

void TolvanUnHookWindow(HWND window)
{
    if (IsWindow(window))
        SendMessageW(window, HookMessage(), kUnsubclass, 0);
    UnSubclassWindow(window); // when it could not do so itself
}

ProgramLibrary TolvanHookLibrary()
{
#define EXPORT(CALL)                                                                                                   \
    {                                                                                                                  \
#CALL, reinterpret_cast < void (*)()>(CALL)                                                                    \
    }
    static const ProgramLibrary::Export exports[] = { EXPORT(TolvanSetGlobalScreenShareState),
        EXPORT(TolvanSetHookWindow), EXPORT(TolvanSetMainWindow), EXPORT(TolvanUnHookWindow) };
#undef EXPORT
    return { "parlavohook", exports, std::size(exports) };
}
