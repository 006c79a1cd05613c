#include "platform/desktop/WindowLog.h"

#include <csetjmp>

class MessagesTest : public DesktopFixture { };

TEST_F(MessagesTest, WindowsHearOfTheirLifeInOrder)
{
    const HWND window = Make(u"w");
    EXPECT_EQ(WindowLog::Take(), "GETMINMAXINFO NCCREATE w:NCCALCSIZE w:CREATE");
    ShowWindow(window, SW_SHOW);
    EXPECT_EQ(WindowLog::Take(),
        "w:SHOWWINDOW w:POSCHANGING w:NCCALCSIZE w:ACTIVATEAPP w:NCACTIVATE w:ACTIVATE w:SETFOCUS w:POSCHANGED");
    UpdateWindow(window);
    EXPECT_EQ(WindowLog::Take(), "w:PAINT w:ERASEBKGND");

    Make(u"a", WS_CHILD | WS_VISIBLE, window, { 10, 10, 60, 60 });
    Make(u"b", WS_CHILD | WS_VISIBLE, window, { 70, 10, 120, 60 });
    const HWND dialog = MakeShown(u"d", WS_POPUP, window);
    EXPECT_EQ(GetActiveWindow(), dialog);
    DestroyWindow(window);
    EXPECT_EQ(WindowLog::Take(),
        "d:POSCHANGING d:NCACTIVATE d:ACTIVATE d:KILLFOCUS d:POSCHANGED d:DESTROY d:NCDESTROY "
        "w:POSCHANGING w:POSCHANGED w:DESTROY a:DESTROY b:DESTROY b:NCDESTROY a:NCDESTROY w:NCDESTROY");
    EXPECT_FALSE(IsWindow(dialog));
    EXPECT_FALSE(PostMessageW(window, WM_NULL, 0, 0));
    EXPECT_EQ(GetLastError(), 1400u);
}

TEST_F(MessagesTest, ComeInTheirOrderAndThroughFilters)
{
    const HWND other = MakeShown(u"o", WS_OVERLAPPEDWINDOW, nullptr, { 500, 50, 600, 90 });
    const HWND window = MakeShown(u"w");
    SetTimer(window, 7, 0, nullptr);
    InvalidateRect(window, nullptr, FALSE);
    m_desktop.MoveTo(110, 60);
    m_desktop.Key('A');
    PostQuitMessage(5);
    PostMessageW(window, WM_USER + 1, 0, 0);
    EXPECT_EQ(HIWORD(GetQueueStatus(QS_ALLINPUT)), QS_KEY | QS_MOUSEMOVE | QS_POSTMESSAGE | QS_PAINT | QS_TIMER);
    EXPECT_EQ(LOWORD(GetQueueStatus(QS_INPUT)), 0) << "nothing has come since the last question";

    MSG message;
    EXPECT_FALSE(PeekMessageW(&message, other, 0, 0, PM_REMOVE | PM_QS_INPUT));
    EXPECT_TRUE(PeekMessageW(&message, nullptr, 0, 0, PM_NOREMOVE | PM_QS_INPUT));
    EXPECT_EQ(message.message, WM_MOUSEMOVE);
    EXPECT_TRUE(PeekMessageW(&message, nullptr, WM_KEYFIRST, WM_KEYLAST, PM_REMOVE));
    EXPECT_EQ(message.message, WM_KEYDOWN) << "later than the move, but the filter wants it";

    std::vector<UINT> order;
    while (PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE)) {
        order.push_back(message.message);
        DispatchMessageW(&message);
        if (message.message == WM_TIMER)
            KillTimer(window, 7);
        if (message.message == WM_QUIT) {
            EXPECT_EQ(message.wParam, 5u);
        }
    }
    EXPECT_EQ(order, (std::vector<UINT> { WM_USER + 1, WM_QUIT, WM_MOUSEMOVE, WM_KEYUP, WM_PAINT, WM_TIMER }));
}

// A frame message must find the timers of its window gone after this.
TEST_F(MessagesTest, TimersWaitOnceAndStartAnew)
{
    const HWND window = Make(u"w");
    WindowLog::wanted = { WM_TIMER };
    SetTimer(window, 1, 10000, nullptr);
    SetTimer(window, 2, 0, nullptr);
    Sleep(2);
    SetTimer(window, 1, 0, nullptr); // the same one, due at once
    MSG message;
    EXPECT_TRUE(PeekMessageW(&message, window, WM_TIMER, WM_TIMER, PM_NOREMOVE));
    EXPECT_EQ(message.wParam, 2u) << "that was due first";
    KillTimer(window, 2);
    int count = 0;
    while (PeekMessageW(&message, window, WM_TIMER, WM_TIMER, PM_REMOVE))
        count += message.wParam == 1;
    EXPECT_EQ(count, 1);
    KillTimer(window, 1);
    Sleep(3);
    EXPECT_FALSE(PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE));

    static int calls;
    calls = 0;
    const UINT_PTR timer = SetTimer(nullptr, 0, 0, [](HWND, UINT, UINT_PTR id, DWORD) {
        calls++;
        KillTimer(nullptr, id);
    });
    EXPECT_NE(timer, 0u);
    m_desktop.Pump();
    EXPECT_EQ(calls, 1);
}

// ---- between threads

namespace {

constexpr UINT kAsk = WM_USER + 100;
constexpr UINT kAskBack = WM_USER + 101;
constexpr UINT kJump = WM_USER + 102;

std::jmp_buf g_wayOut;

LRESULT CALLBACK Answer(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    switch (message) {
    case kAsk:
        return lParam + 1;
    case kAskBack: // a thread that waits for an answer still gives some
        return SendMessageW(reinterpret_cast<HWND>(wParam), kAsk, 0, lParam) * 10;
    case kJump:
        std::longjmp(g_wayOut, 1);
    default:
        return DefWindowProcW(window, message, wParam, lParam);
    }
}

HWND MakeAnswering()
{
    WNDCLASSEXW windowClass {};
    windowClass.cbSize = sizeof windowClass;
    windowClass.lpfnWndProc = Answer;
    windowClass.lpszClassName = u"Answering";
    RegisterClassExW(&windowClass);
    return CreateWindowExW(0, u"Answering", u"", WS_POPUP, 0, 0, 10, 10, nullptr, nullptr, nullptr, nullptr);
}

struct Partner {
    HANDLE ready = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    HANDLE mayServe = CreateEventW(nullptr, TRUE, FALSE, nullptr);
    HANDLE thread = nullptr;
    HWND window = nullptr;

    Partner()
    {
        thread = CreateThread(nullptr, 0, Run, this, 0, nullptr);
        WaitForSingleObject(ready, INFINITE);
    }
    ~Partner()
    {
        SetEvent(mayServe);
        PostMessageW(window, WM_CLOSE, 0, 0);
        EXPECT_EQ(WaitForSingleObject(thread, 5000), WAIT_OBJECT_0);
        for (const HANDLE handle : { ready, mayServe, thread })
            CloseHandle(handle);
    }
    static DWORD WINAPI Run(LPVOID context)
    {
        Partner& self = *static_cast<Partner*>(context);
        self.window = MakeAnswering();
        SetEvent(self.ready);
        WaitForSingleObject(self.mayServe, INFINITE);
        MSG message;
        while (IsWindow(self.window) && GetMessageW(&message, nullptr, 0, 0)) {
            if (setjmp(g_wayOut) == 0)
                DispatchMessageW(&message);
        }
        return 0;
    }
};

} // namespace

TEST_F(MessagesTest, CrossThreadsAndComeBack)
{
    const HWND own = MakeAnswering();
    Partner partner;
    DWORD_PTR result = 77;
    EXPECT_EQ(SendMessageTimeoutW(partner.window, kAsk, 0, 1, SMTO_NORMAL, 20, &result), 0);
    EXPECT_EQ(result, 77u) << "nobody answers yet";
    EXPECT_EQ(MsgWaitForMultipleObjects(1, &partner.thread, FALSE, 1, QS_SENDMESSAGE), WAIT_TIMEOUT);

    SetEvent(partner.mayServe);
    EXPECT_EQ(SendMessageW(partner.window, kAsk, 0, 5), 6);
    EXPECT_EQ(SendMessageW(partner.window, kAskBack, reinterpret_cast<WPARAM>(own), 5), 60);
    EXPECT_EQ(SendMessageTimeoutW(partner.window, kAsk, 0, 8, SMTO_ABORTIFHUNG, 5000, &result), 1);
    EXPECT_EQ(result, 9u);
    DestroyWindow(own);
}

// Errors leave window procedures by longjmp: the thread that waits for the answer goes on, and so
// does the thread that left.
TEST_F(MessagesTest, SenderGoesOnWhenTheProcedureIsLeft)
{
    struct Jumper {
        static DWORD WINAPI Run(LPVOID context)
        {
            HWND& window = *static_cast<HWND*>(context);
            const HWND made = MakeAnswering();
            window = made;
            setjmp(g_wayOut); // the loop begins anew from here
            MSG message;
            while (IsWindow(made) && GetMessageW(&message, nullptr, 0, 0))
                DispatchMessageW(&message);
            return 0;
        }
    };
    HWND window = nullptr;
    const HANDLE thread = CreateThread(nullptr, 0, Jumper::Run, &window, 0, nullptr);
    while (!*const_cast<HWND volatile*>(&window))
        Sleep(1);
    EXPECT_EQ(SendMessageW(window, kJump, 0, 0), 0);
    EXPECT_EQ(SendMessageW(window, kAsk, 0, 1), 2);
    PostMessageW(window, WM_CLOSE, 0, 0);
    EXPECT_EQ(WaitForSingleObject(thread, 5000), WAIT_OBJECT_0);
    CloseHandle(thread);
}

// A thread takes its windows with it; a thread that asks one of them hears that it is gone.
TEST_F(MessagesTest, EndedThreadsLeaveNoWindows)
{
    HWND window = nullptr;
    const auto make = [](LPVOID context) -> DWORD {
        *static_cast<HWND*>(context) = MakeAnswering();
        return 0;
    };
    const HANDLE thread = CreateThread(nullptr, 0, make, &window, 0, nullptr);
    WaitForSingleObject(thread, INFINITE);
    CloseHandle(thread);
    EXPECT_FALSE(IsWindow(window));
    EXPECT_EQ(SendMessageW(window, kAsk, 0, 1), 0);
    EXPECT_EQ(GetLastError(), 1400u);
}
