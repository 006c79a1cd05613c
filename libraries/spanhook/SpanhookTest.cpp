// The items in the menu of a hooked window's frame.

#include "libraries/spanhook/Spanhook.h"
#include "DesktopDriver.h"
#include "namedpipeapi.h"
#include "winhooks.h"

#include "windows.h"

#include <gtest/gtest.h>
#include <thread>

namespace {

UINT g_command;
WPARAM g_heard;

LRESULT CALLBACK Hear(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    if (message == g_command)
        g_heard = wParam;
    return DefWindowProcW(window, message, wParam, lParam);
}

LRESULT CALLBACK Nothing(int code, WPARAM wParam, LPARAM lParam)
{
    return CallNextHookEx(nullptr, code, wParam, lParam);
}

} // namespace

TEST(Spanhook, OffersWhatTheProgramAllowsAndTellsTheChoice)
{
    constexpr DWORD kOther = 4242;
    DesktopDriver desktop;
    const HWND other = desktop.AddForeignWindow({ { 100, 100, 700, 400 }, u"Other", kOther, 0, {}, 22 });
    const HHOOK guest = SetWindowsHookExW(WH_CALLWNDPROCRET, Nothing, nullptr, kOther);
    ASSERT_TRUE(guest);
    const std::string id = std::to_string(GetCurrentProcessId());
    g_command = RegisterWindowMessageW(
        (u"PARLAVO_RIRUR_MSG-{3BD42EED-7FD3-45e0-A1AF-DCD02C787DE4}_" + std::u16string(id.begin(), id.end())).c_str());
    WNDCLASSEXW windowClass {};
    windowClass.cbSize = sizeof windowClass;
    windowClass.lpfnWndProc = Hear;
    windowClass.lpszClassName = u"Hearing";
    RegisterClassExW(&windowClass);
    CreateWindowExW(0, u"Hearing", u"", 0, 0, 0, 10, 10, nullptr, nullptr, nullptr, nullptr);

    // The program's side of the pipe.
    int answer = spanhook::kNoItems;
    const HANDLE pipe = CreateNamedPipeW(spanhook::PipeName(GetCurrentProcessId()).c_str(), PIPE_ACCESS_DUPLEX, 0,
        PIPE_UNLIMITED_INSTANCES, 0, 0, 0, nullptr);
    std::thread server([&] {
        while (ConnectNamedPipe(pipe, nullptr)) {
            uint32_t question[3] = {};
            DWORD done = 0;
            ReadFile(pipe, question, sizeof question, &done, nullptr);
            EXPECT_EQ(question[0], uint32_t(spanhook::kWindows));
            EXPECT_EQ(question[2], uint32_t(reinterpret_cast<uintptr_t>(other)));
            WriteFile(pipe, &answer, sizeof answer, &done, nullptr);
            DisconnectNamedPipe(pipe);
        }
    });

    EXPECT_TRUE(spanhook::SetHook(nullptr, GetCurrentProcessId()));
    const auto open = [&](int nextAnswer, WORD isOfFrame) {
        answer = nextAnswer;
        const HMENU menu = CreatePopupMenu();
        SendMessageW(other, WM_INITMENUPOPUP, reinterpret_cast<WPARAM>(menu), MAKELPARAM(0, isOfFrame));
        std::u16string all;
        for (int i = 0; i < GetMenuItemCount(menu); i++) {
            WCHAR text[64] = {};
            GetMenuStringW(menu, UINT(i), text, 64, MF_BYPOSITION);
            all += text + std::u16string(u";");
        }
        DestroyMenu(menu);
        return std::string(all.begin(), all.end());
    };
    EXPECT_EQ(open(spanhook::kNoItems, 1), "");
    EXPECT_EQ(open(spanhook::kIsShared, 0), "") << "that menu isn't the frame's";
    EXPECT_EQ(open(spanhook::kIsShared, 1), "Stop sharing this Window;Stop Sharing;");
    EXPECT_EQ(open(spanhook::kNotShared, 1), "Share this Window;");

    const UINT item = RegisterWindowMessageW(u"PARLAVO_RIRUR_MSG-{47164F1E-A035-4716-802E-E5DB5F8D46FE}");
    PostMessageW(other, WM_APP, item, 0); // no command
    PostMessageW(other, WM_SYSCOMMAND, item, 0);
    for (int i = 0; i < 5000 && !g_heard; i++) {
        desktop.Pump();
        Sleep(1);
    }
    EXPECT_EQ(g_heard, spanhook::kWindowItem | 1 << 16);

    EXPECT_TRUE(spanhook::UnSetHook());
    EXPECT_EQ(open(spanhook::kIsShared, 1), "");
    DisconnectNamedPipe(pipe);
    server.join();
    CloseHandle(pipe);
    UnhookWindowsHookEx(guest);
}
