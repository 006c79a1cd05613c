#include "rirur/MenuAnswers.h"

#include "namedpipeapi.h"
#include "rirur/OwnWindow.h"
#include "rirur/ProcessApi.h"
#include "rirur/ShareRules.h"
#include "rirur/SharedWindows.h"

#include "windows.h"

#include <algorithm>
#include <cstring>
#include <utility>

static constexpr int kAnswerThread = 139;

MenuAnswers::MenuAnswers(SharedWindows& windows, const ShareRules& rules)
    : m_windows(windows)
    , m_rules(rules)
    , m_thread(kAnswerThread)
{
}

MenuAnswers::~MenuAnswers()
{
    Stop();
}

void MenuAnswers::Start(HWND mainWindow, spanhook::Mode mode)
{
    if (m_pipe)
        return;
    m_pipe = CreateNamedPipeW(spanhook::PipeName(GetCurrentProcessId()).c_str(), PIPE_ACCESS_DUPLEX, 0,
        PIPE_UNLIMITED_INSTANCES, 0, 0, 0, nullptr);
    if (m_pipe == INVALID_HANDLE_VALUE) {
        m_pipe = nullptr;
        return;
    }
    if (!m_thread.Start([](void* self) { static_cast<MenuAnswers*>(self)->Run(); }, this)) {
        CloseHandle(std::exchange(m_pipe, nullptr)); // programs would wait for their answers
        return;
    }
    m_hook.SetHookMode(mode);
    m_hook.SetHook(mainWindow);
}

void MenuAnswers::Stop()
{
    if (!m_pipe)
        return;
    m_hook.UnSetHook();
    m_thread.RequestStop();
    DisconnectNamedPipe(m_pipe); // it waits for a question
    EndThreadOfWindows(m_thread);
    CloseHandle(m_pipe);
    m_pipe = nullptr;
}

// ---- The thread

void MenuAnswers::Run()
{
    constexpr int kLongestPayload = 520;
    while (!m_thread.IsStopRequested()) {
        if (!ConnectNamedPipe(m_pipe, nullptr))
            continue;
        int32_t head[2] = {}; // mode, size of the payload
        DWORD done = 0;
        int32_t answer = spanhook::kNoItems;
        if (ReadFile(m_pipe, head, sizeof head, &done, nullptr) && done == sizeof head && head[1] > 0
            && head[1] <= kLongestPayload && head[1] % 2 == 0) {
            std::u16string payload(size_t(head[1]) / 2, u'\0');
            if (ReadFile(m_pipe, payload.data(), DWORD(head[1]), &done, nullptr) && done == DWORD(head[1]))
                answer = Answer(head[0], payload);
        }
        WriteFile(m_pipe, &answer, sizeof answer, &done, nullptr);
        DisconnectNamedPipe(m_pipe);
    }
}

int MenuAnswers::Answer(int mode, const std::u16string& payload) const
{
    const ShareSelection selection = m_windows.Selection();
    std::string program;
    bool isShared = false;
    if (mode == spanhook::kWindows && payload.size() == 2) {
        uint32_t handle;
        memcpy(&handle, payload.data(), sizeof handle);
        const HWND window = reinterpret_cast<HWND>(uintptr_t(handle));
        DWORD processId = 0;
        GetWindowThreadProcessId(window, &processId);
        program = GetProcessImageInfo(processId).name;
        isShared = std::find(selection.windows.begin(), selection.windows.end(), window) != selection.windows.end();
    } else if (mode == spanhook::kApplications) {
        program = ToUtf8Text(payload);
        isShared = std::find(selection.applications.begin(), selection.applications.end(), program)
            != selection.applications.end();
    }
    if (!m_isSharing || program.empty() || !m_rules.IsAppShareable(program))
        return spanhook::kNoItems;
    return isShared ? spanhook::kIsShared : spanhook::kNotShared;
}
