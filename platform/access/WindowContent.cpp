#include "platform/access/WindowContent.h"

#include "platform/access/DialogContent.h"
#include "platform/desktop/Dialogs.h"
#include "platform/desktop/Menus.h"
#include "winbase.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>

namespace {

constexpr UINT kAsk = WM_USER + 1;
constexpr std::chrono::milliseconds kPatience { 1000 };

// Shared by the asking and the answering thread: the first to give up leaves it to the other.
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
    std::map<WPARAM, std::shared_ptr<Question>> forDialogs; // by number
    WPARAM lastNumber = 0;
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

void Answer(Question& question, AccessibleWindow* content)
{
    const bool answer = content && question.ask(*content);
    std::lock_guard answering(question.lock);
    question.answer = answer;
    question.isAnswered = true;
    question.answered.notify_all();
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
        Answer(*question, ContentOf(question->window));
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

// For windows that leave WM_GETOBJECT to the system. number: 0 when nobody waits any more.
void AnswerForDialog(HWND window, WPARAM number)
{
    std::unique_lock hold(State().lock);
    const auto found = State().forDialogs.find(number);
    if (found == State().forDialogs.end() || State().contents.contains(window))
        return;
    const std::shared_ptr<Question> question = found->second;
    hold.unlock();
    DialogContent content(window);
    Answer(*question, &content);
}

} // namespace

static bool NeverGetsKeyboard(const DesktopWindow& window)
{
    return window.extendedStyle & (WS_EX_NOACTIVATE | WS_EX_TRANSPARENT);
}

std::vector<HWND> ShownWindows()
{
    std::vector<HWND> windows, popups;
    {
        DesktopAccess desktop;
        for (const DesktopWindow* each = desktop->firstTop; each; each = each->below) {
            const bool speaks = each->windowClass
                && (each->windowClass->name == u"TrayBalloon" || each->windowClass->name == kMenuClass);
            if (each->IsForeign() || !(each->style & WS_VISIBLE)) // minimised ones are shown, too
                continue;
            windows.push_back(each->handle);
            if (NeverGetsKeyboard(*each) && !speaks)
                popups.push_back(each->handle);
        }
    }
    std::erase_if(windows, [&](HWND window) {
        return std::ranges::find(popups, window) != popups.end() && !ContentOf(window); // it says nothing
    });
    return windows;
}

bool IsActiveWindow(HWND window)
{
    DesktopAccess desktop;
    return desktop->active == window;
}

bool IsMessage(HWND window)
{
    DesktopAccess desktop;
    const DesktopWindow* const found = desktop->Known(window);
    return found && NeverGetsKeyboard(*found) && !(found->windowClass && found->windowClass->name == kMenuClass);
}

bool IsOpenMenu(HWND window)
{
    DesktopAccess desktop;
    const DesktopWindow* const found = desktop->Known(window);
    return found && found->windowClass && found->windowClass->name == kMenuClass;
}

bool TellsChanges(HWND window)
{
    return ContentOf(window);
}

// The window either brings its content now, or answers for its controls.
static void Introduce(const std::shared_ptr<Question>& question)
{
    ContentState& state = State();
    std::unique_lock hold(state.lock);
    const WPARAM number = ++state.lastNumber;
    state.forDialogs[number] = question;
    hold.unlock();
    DWORD_PTR answer = 0;
    constexpr LPARAM kClient = -4;
    SendMessageTimeoutW(
        question->window, WM_GETOBJECT, number, kClient, SMTO_ABORTIFHUNG, UINT(kPatience.count()), &answer);
    hold.lock();
    state.forDialogs.erase(number);
}

bool AskWindow(HWND window, std::function<bool(AccessibleWindow&)> ask)
{
    const auto question = std::make_shared<Question>();
    question->window = window;
    question->ask = std::move(ask);
    if (!ContentOf(window)) {
        Introduce(question);
        std::lock_guard hold(question->lock);
        if (question->isAnswered || !ContentOf(window))
            return question->answer;
    }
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
    return isKnown ? *objects : std::vector<AccessibleFacts>();
}

void SetChangeListener(void (*changed)(HWND))
{
    State().changed = changed;
    SetObjectAnswer(AnswerForDialog);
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
