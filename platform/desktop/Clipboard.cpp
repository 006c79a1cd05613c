#include "clipboard.h"
#include "platform/desktop/ClipboardText.h"
#include "platform/desktop/Display.h"
#include "platform/kernel/Text.h"
#include "winbase.h"

#include <cstring>
#include <string_view>
#include <utility>

// Text alone: CF_TEXT and CF_UNICODETEXT, of which each makes the other.

namespace {

struct ClipboardState {
    std::mutex lock;
    DWORD openedBy = 0;     // thread
    OfferedText own;        // null: another program has the clipboard
    HGLOBAL handed[2] = {}; // what GetClipboardData() gave out, until the clipboard is opened again
};

ClipboardState& State()
{
    static ClipboardState* state = new ClipboardState;
    return *state;
}

bool IsText(UINT format)
{
    return format == CF_TEXT || format == CF_UNICODETEXT;
}

// Lines of any kind to "\n".
std::string WithPlainLines(std::string_view text)
{
    std::string out;
    out.reserve(text.size());
    for (size_t i = 0; i < text.size(); i++) {
        if (text[i] != '\r')
            out += text[i];
        else if (i + 1 == text.size() || text[i + 1] != '\n')
            out += '\n';
    }
    return out;
}

std::string WithWindowsLines(std::string_view text)
{
    std::string out;
    out.reserve(text.size() + text.size() / 16);
    for (size_t i = 0; i < text.size(); i++) {
        if (text[i] == '\n' && (i == 0 || text[i - 1] != '\r'))
            out += '\r';
        out += text[i];
    }
    return out;
}

HGLOBAL MakeBlock(const void* data, size_t size)
{
    const HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE | GMEM_DDESHARE, size);
    if (void* to = block ? GlobalLock(block) : nullptr) {
        memcpy(to, data, size);
        GlobalUnlock(block);
    }
    return block;
}

bool IsOpenHere()
{
    return State().openedBy == GetCurrentThreadId();
}

bool FetchText(std::string& text, bool onlyWhether)
{
    const auto question = std::make_shared<ClipboardQuestion>(onlyWhether);
    return AskClipboard(question) && question->Wait(text);
}

OfferedText OwnText()
{
    std::lock_guard hold(State().lock);
    return State().own;
}

void SetOwnText(OfferedText text)
{
    {
        std::lock_guard hold(State().lock);
        State().own = text;
    }
    OfferClipboard(text);
}

} // namespace

// ---- A question

bool ClipboardQuestion::Wait(std::string& text)
{
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds kSilence { 1000 };
    constexpr std::chrono::seconds kAtMost { 10 }; // also for one that sends a byte a second
    const Clock::time_point end = Clock::now() + kAtMost;
    std::unique_lock hold(m_lock);
    for (int parts = -1; !m_isAnswered && parts != m_parts && Clock::now() < end;) {
        parts = m_parts;
        m_changed.wait_for(hold, kSilence, [&] { return m_isAnswered || m_parts != parts; });
    }
    text = std::move(m_text);
    return m_isAnswered && m_hasText;
}

void ClipboardQuestion::Progress()
{
    std::lock_guard hold(m_lock);
    m_parts++;
    m_changed.notify_all();
}

void ClipboardQuestion::Answer(bool hasText, std::string text)
{
    std::lock_guard hold(m_lock);
    m_isAnswered = true;
    m_hasText = hasText;
    m_text = std::move(text);
    m_changed.notify_all();
}

void ClipboardIsTaken(const OfferedText& from)
{
    std::lock_guard hold(State().lock);
    if (State().own == from) // else the program has set it anew meanwhile
        State().own.reset();
}

// ---- The calls

BOOL WINAPI OpenClipboard(HWND)
{
    ClipboardState& state = State();
    std::lock_guard hold(state.lock);
    if (state.openedBy && state.openedBy != GetCurrentThreadId())
        return FALSE;
    state.openedBy = GetCurrentThreadId();
    for (HGLOBAL& block : state.handed) {
        if (block)
            GlobalFree(std::exchange(block, nullptr));
    }
    return TRUE;
}

BOOL WINAPI CloseClipboard()
{
    std::lock_guard hold(State().lock);
    return IsOpenHere() && std::exchange(State().openedBy, 0);
}

BOOL WINAPI EmptyClipboard()
{
    {
        std::lock_guard hold(State().lock);
        if (!IsOpenHere())
            return FALSE;
    }
    SetOwnText(std::make_shared<const std::string>());
    return TRUE;
}

HANDLE WINAPI SetClipboardData(UINT format, HANDLE data)
{
    {
        std::lock_guard hold(State().lock);
        if (!IsOpenHere())
            return nullptr;
    }
    const void* bytes = data && IsText(format) ? GlobalLock(data) : nullptr;
    if (!bytes)
        return nullptr;
    const size_t size = GlobalSize(data);
    std::string text;
    if (format == CF_TEXT) {
        const std::string_view all(static_cast<const char*>(bytes), size);
        text = all.substr(0, all.find('\0'));
    } else {
        const std::u16string_view all(static_cast<const char16_t*>(bytes), size / sizeof(char16_t));
        text = ToUtf8(all.substr(0, all.find(u'\0')));
    }
    GlobalUnlock(data);
    SetOwnText(std::make_shared<const std::string>(WithPlainLines(text)));
    GlobalFree(data); // the clipboard's since it took it
    return data;
}

HANDLE WINAPI GetClipboardData(UINT format)
{
    ClipboardState& state = State();
    {
        std::lock_guard hold(state.lock);
        if (!IsOpenHere() || !IsText(format))
            return nullptr;
    }
    HGLOBAL& block = state.handed[format == CF_UNICODETEXT];
    if (block)
        return block;
    std::string text;
    if (const OfferedText own = OwnText())
        text = *own;
    else if (!FetchText(text, false))
        return nullptr;
    if (text.empty())
        return nullptr;
    text = WithWindowsLines(text);
    if (format == CF_TEXT)
        return block = MakeBlock(text.c_str(), text.size() + 1);
    const std::u16string wide = ToUtf16(text);
    return block = MakeBlock(wide.c_str(), (wide.size() + 1) * sizeof(char16_t));
}

BOOL WINAPI IsClipboardFormatAvailable(UINT format)
{
    if (!IsText(format))
        return FALSE;
    if (const OfferedText own = OwnText())
        return !own->empty();
    std::string nothing;
    return FetchText(nothing, true);
}
