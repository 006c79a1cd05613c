#include "platform/access/WindowContent.h"

#include "platform/desktop/Desktop.h"
#include "platform/kernel/Text.h"
#include "winbase.h"

#include <atomic>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>

namespace {

constexpr UINT kAsk = WM_USER + 1;
constexpr std::chrono::milliseconds kPatience { 1000 };

// Shared by who asks and who answers: whoever gives up leaves it behind.
struct Question {
    HWND window;
    std::function<bool(AccessibleWindow&)> ask;
    std::mutex lock;
    std::condition_variable answered;
    bool isAnswered = false;
    bool answer = false;
};

struct ContentState {
    std::mutex lock;
    std::map<HWND, AccessibleWindow*> contents;
    HWND server = nullptr; // brings their thread the questions
    std::deque<std::shared_ptr<Question>> questions;
    std::atomic<void (*)(HWND)> changed = nullptr;
};

ContentState& State()
{
    static ContentState* state = new ContentState;
    return *state;
}

AccessibleWindow* ContentOf(HWND window)
{
    std::lock_guard hold(State().lock);
    const auto found = State().contents.find(window);
    return found == State().contents.end() ? nullptr : found->second;
}

void AnswerQuestions()
{
    for (;;) {
        std::unique_lock hold(State().lock);
        if (State().questions.empty())
            return;
        const std::shared_ptr<Question> question = State().questions.front();
        State().questions.pop_front();
        hold.unlock();
        AccessibleWindow* const content = ContentOf(question->window);
        const bool answer = content && question->ask(*content);
        std::lock_guard answering(question->lock);
        question->answer = answer;
        question->isAnswered = true;
        question->answered.notify_all();
    }
}

LRESULT CALLBACK Serve(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    if (message != kAsk)
        return DefWindowProcW(window, message, wParam, lParam);
    AnswerQuestions();
    return 0;
}

HWND MakeServer()
{
    WNDCLASSEXW windowClass {};
    windowClass.cbSize = sizeof windowClass;
    windowClass.lpfnWndProc = Serve;
    windowClass.lpszClassName = u"AccessibleContent";
    RegisterClassExW(&windowClass);
    return CreateWindowExW(0, windowClass.lpszClassName, u"", WS_POPUP, 0, 0, 0, 0, nullptr, nullptr, nullptr, nullptr);
}

AccessibleFacts FactsOfFrame(HWND window)
{
    AccessibleFacts facts;
    facts.role = ROLE_SYSTEM_CLIENT;
    WCHAR title[256] = u"";
    GetWindowTextW(window, title, int(std::size(title)));
    facts.name = ToUtf8(title);
    GetWindowRect(window, &facts.place);
    return facts;
}

} // namespace

std::vector<HWND> ShownWindows()
{
    std::vector<HWND> windows;
    DesktopAccess desktop;
    for (const DesktopWindow* each = desktop->firstTop; each; each = each->below) {
        const bool isPopup = each->extendedStyle & (WS_EX_NOACTIVATE | WS_EX_TRANSPARENT);
        if (!each->IsForeign() && IsShown(*each) && !isPopup)
            windows.push_back(each->handle);
    }
    return windows;
}

bool IsActiveWindow(HWND window)
{
    DesktopAccess desktop;
    return desktop->active == window;
}

bool AskWindow(HWND window, std::function<bool(AccessibleWindow&)> ask)
{
    if (!ContentOf(window)) {
        DWORD_PTR answer = 0;
        constexpr LPARAM kClient = -4;
        SendMessageTimeoutW(window, WM_GETOBJECT, 0, kClient, SMTO_ABORTIFHUNG, UINT(kPatience.count()), &answer);
        if (!ContentOf(window))
            return false;
    }
    const auto question = std::make_shared<Question>();
    question->window = window;
    question->ask = std::move(ask);
    {
        std::lock_guard hold(State().lock);
        State().questions.push_back(question);
        PostMessageW(State().server, kAsk, 0, 0);
    }
    std::unique_lock hold(question->lock);
    question->answered.wait_for(hold, kPatience, [&] { return question->isAnswered; });
    return question->answer;
}

std::vector<AccessibleFacts> DescribeWindow(HWND window)
{
    const auto objects = std::make_shared<std::vector<AccessibleFacts>>();
    const bool isKnown = AskWindow(window, [=](AccessibleWindow& content) {
        content.Describe(*objects);
        return !objects->empty();
    });
    if (isKnown)
        return *objects;
    // A window without such content, a dialog for one, has at least its title.
    return ContentOf(window) ? std::vector<AccessibleFacts>() : std::vector { FactsOfFrame(window) };
}

void SetChangeListener(void (*changed)(HWND))
{
    State().changed = changed;
}

void ShowToReaders(HWND window, AccessibleWindow* content)
{
    ContentState& state = State();
    const HWND made = content && !state.server ? MakeServer() : nullptr;
    std::lock_guard hold(state.lock);
    if (made)
        state.server = made;
    if (content)
        state.contents[window] = content;
    else
        state.contents.erase(window);
}

void TellReaders(HWND window)
{
    if (void (*changed)(HWND) = State().changed)
        changed(window);
}
