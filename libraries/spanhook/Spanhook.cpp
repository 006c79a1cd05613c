#include "libraries/spanhook/Spanhook.h"

#include "namedpipeapi.h"
#include "winhooks.h"

#include "windows.h"

#include <atomic>
#include <iterator>

namespace {

struct {
    std::atomic<HWND> skipWindow = nullptr;
    std::atomic<HHOOK> callWndProcHook = nullptr;
    std::atomic<HHOOK> getMessageHook = nullptr;
    std::atomic<int> hookMode = spanhook::kWindows;
    std::atomic<DWORD> mainProcessId = 0;
    std::atomic<HWND> menuWindow = nullptr; // whose menu opened last
    std::atomic<bool> wasNotShared = false; // that window, or its program
} s_state;

struct ItemIds {
    UINT window = RegisterWindowMessageW(u"PARLAVO_RIRUR_MSG-{47164F1E-A035-4716-802E-E5DB5F8D46FE}");
    UINT application = RegisterWindowMessageW(u"PARLAVO_RIRUR_MSG-{1B0A8982-57B4-4e22-A0F3-20894FAF0E06}");
    UINT stop = RegisterWindowMessageW(u"PARLAVO_RIRUR_MSG-{AA93B816-D368-44a6-B019-1DB7A9F5EA0B}");
};

const ItemIds& Items()
{
    static const ItemIds s_items;
    return s_items;
}

std::u16string WithProcessId(const char16_t* name, DWORD processId)
{
    const std::string digits = std::to_string(processId);
    return std::u16string(name) + u"_" + std::u16string(digits.begin(), digits.end());
}

// ---- asking the program

// It may still be busy with another menu.
HANDLE OpenPipe()
{
    constexpr int kTries = 20;
    constexpr DWORD kPauseMs = 10;
    const std::u16string name = spanhook::PipeName(s_state.mainProcessId);
    for (int i = 0;; i++) {
        const HANDLE pipe
            = CreateFileW(name.c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, OPEN_EXISTING, 0, nullptr);
        if (pipe != INVALID_HANDLE_VALUE || GetLastError() != ERROR_PIPE_BUSY || i == kTries)
            return pipe;
        Sleep(kPauseMs);
    }
}

int Ask(int mode, const void* payload, size_t size)
{
    const HANDLE pipe = OpenPipe();
    if (pipe == INVALID_HANDLE_VALUE)
        return spanhook::kNoItems;
    int answer = spanhook::kNoItems;
    DWORD done = 0;
    const int32_t head[] = { mode, int32_t(size) };
    if (!WriteFile(pipe, head, sizeof head, &done, nullptr) || !WriteFile(pipe, payload, DWORD(size), &done, nullptr)
        || !ReadFile(pipe, &answer, sizeof answer, &done, nullptr) || done != sizeof answer)
        answer = spanhook::kNoItems;
    CloseHandle(pipe);
    return answer;
}

// Of the window's program, in lower case; empty when nobody may know.
std::u16string GetProcessModuleName(HWND window)
{
    DWORD processId = 0;
    GetWindowThreadProcessId(window, &processId);
    const HANDLE process = processId ? OpenProcess(PROCESS_QUERY_INFORMATION, FALSE, processId) : nullptr;
    WCHAR path[4096];
    DWORD length = DWORD(std::size(path));
    if (!process || !QueryFullProcessImageNameW(process, 0, path, &length))
        length = 0;
    if (process)
        CloseHandle(process);
    CharLowerBuffW(path, length);
    const std::u16string_view all(path, length);
    return std::u16string(all.substr(all.rfind(u'\\') + 1));
}

int AskAbout(HWND window)
{
    if (s_state.hookMode == spanhook::kWindows) {
        const uint32_t handle = uint32_t(reinterpret_cast<uintptr_t>(window));
        return Ask(spanhook::kWindows, &handle, sizeof handle);
    }
    const std::u16string name = GetProcessModuleName(window);
    return s_state.hookMode == spanhook::kApplications && !name.empty()
        ? Ask(spanhook::kApplications, name.data(), name.size() * sizeof(char16_t))
        : spanhook::kNoItems;
}

// ---- menus

void Append(HMENU menu, UINT id, const char16_t* text)
{
    MENUITEMINFOW item {};
    item.cbSize = sizeof item;
    item.fMask = MIIM_ID | MIIM_STRING;
    item.wID = id;
    item.dwTypeData = const_cast<LPWSTR>(text);
    InsertMenuItemW(menu, UINT(GetMenuItemCount(menu)), TRUE, &item);
}

void AddItems(HWND window, HMENU menu)
{
    const int answer = AskAbout(window);
    if (answer == spanhook::kNoItems)
        return;
    const bool isShared = answer != spanhook::kNotShared;
    s_state.menuWindow = window;
    s_state.wasNotShared = !isShared;
    if (s_state.hookMode == spanhook::kWindows)
        Append(menu, Items().window, isShared ? u"Stop sharing this Window" : u"Share this Window");
    else
        Append(menu, Items().application, isShared ? u"Stop sharing this Application" : u"Share this Application");
    if (isShared)
        Append(menu, Items().stop, u"Stop Sharing");
}

void BroadcastShareCommand(spanhook::MenuCommand command)
{
    const UINT message = RegisterWindowMessageW(spanhook::MessageName(s_state.mainProcessId).c_str());
    const WPARAM wasNotShared = command != spanhook::kStopItem && s_state.wasNotShared;
    PostMessageW(
        HWND_BROADCAST, message, command | wasNotShared << 16, reinterpret_cast<LPARAM>(s_state.menuWindow.load()));
}

// Only the menus of frames: in others the items would stay, with old texts.
LRESULT CALLBACK CallWndProc(int code, WPARAM wParam, LPARAM lParam)
{
    const auto* const sent = reinterpret_cast<const CWPSTRUCT*>(lParam);
    const bool isOfFrame = HIWORD(DWORD_PTR(sent->lParam)) != 0;
    if (code >= 0 && sent->message == WM_INITMENUPOPUP && isOfFrame && sent->hwnd != s_state.skipWindow)
        AddItems(sent->hwnd, reinterpret_cast<HMENU>(sent->wParam));
    return CallNextHookEx(s_state.callWndProcHook, code, wParam, lParam);
}

// The ids are those of characters, too: only commands count.
LRESULT CALLBACK GetMsgProc(int code, WPARAM wParam, LPARAM lParam)
{
    const auto* const message = reinterpret_cast<const MSG*>(lParam);
    const struct {
        UINT id;
        spanhook::MenuCommand command;
    } commands[] = { { Items().window, spanhook::kWindowItem }, { Items().application, spanhook::kApplicationItem },
        { Items().stop, spanhook::kStopItem } };
    for (const auto& each : commands) {
        if (code >= 0 && message->message == WM_SYSCOMMAND && LOWORD(message->wParam) == each.id) {
            BroadcastShareCommand(each.command);
            return 0;
        }
    }
    return CallNextHookEx(s_state.getMessageHook, code, wParam, lParam);
}

} // namespace

// ---- for the program

bool spanhook::SetHook(HWND skipWindow, DWORD mainProcessId)
{
    UnSetHook();
    s_state.skipWindow = skipWindow;
    s_state.mainProcessId = mainProcessId;
    s_state.callWndProcHook = SetWindowsHookExW(WH_CALLWNDPROC, CallWndProc, nullptr, 0);
    s_state.getMessageHook = SetWindowsHookExW(WH_GETMESSAGE, GetMsgProc, nullptr, 0);
    return s_state.callWndProcHook && s_state.getMessageHook;
}

bool spanhook::UnSetHook()
{
    bool isDone = true;
    for (std::atomic<HHOOK>* const hook : { &s_state.callWndProcHook, &s_state.getMessageHook }) {
        if (const HHOOK set = hook->exchange(nullptr))
            isDone &= UnhookWindowsHookEx(set) != FALSE;
    }
    return isDone;
}

void spanhook::SetHookMode(int mode)
{
    s_state.hookMode = mode;
}

std::u16string spanhook::PipeName(DWORD mainProcessId)
{
    return WithProcessId(u"\\\\.\\pipe\\{E205A304-A7CE-4915-922D-A431873EC293}", mainProcessId);
}

std::u16string spanhook::MessageName(DWORD mainProcessId)
{
    return WithProcessId(u"PARLAVO_RIRUR_MSG-{3BD42EED-7FD3-45e0-A1AF-DCD02C787DE4}", mainProcessId);
}

ProgramLibrary SpanhookLibrary()
{
    static const ProgramLibrary::Export exports[] = {
        { "SetHook", reinterpret_cast<void (*)()>(spanhook::SetHook) },
        { "SetHookMode", reinterpret_cast<void (*)()>(spanhook::SetHookMode) },
        { "UnSetHook", reinterpret_cast<void (*)()>(spanhook::UnSetHook) },
    };
    return { "Spanhook", exports, std::size(exports) };
}
