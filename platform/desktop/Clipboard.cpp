#include "platform/desktop/ClipboardContent.h"
#include "platform/desktop/ClipboardForms.h"
#include "platform/desktop/Display.h"
#include "winbase.h"

#include <algorithm>
#include <utility>

namespace {

struct ClipboardState {
    std::mutex lock;
    DWORD openedBy = 0; // thread
    OfferedClipboard own;
    std::vector<HGLOBAL> handed; // what GetClipboardData() gave out, until the clipboard is opened again
};

ClipboardState& State()
{
    static ClipboardState* state = new ClipboardState;
    return *state;
}

bool IsOpenHere()
{
    std::lock_guard hold(State().lock);
    return State().openedBy == GetCurrentThreadId();
}

bool FetchForm(const std::vector<std::string>& names, std::string& data)
{
    const OfferedClipboard own = OwnClipboard();
    if (!own) {
        const auto question = std::make_shared<ClipboardQuestion>(names);
        return AskClipboard(question) && question->Wait(data);
    }
    for (const std::string& name : names) {
        const ClipboardForm* form = own->Find(name);
        if (form && form->data)
            data = *form->data;
        if (form)
            return form->data || RenderOwnForm(name, data);
    }
    return false;
}

} // namespace

// ---- A question

bool ClipboardQuestion::Wait(std::string& data)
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
    data = std::move(m_data);
    return m_isAnswered && m_hasData;
}

bool ClipboardQuestion::IsAnswered()
{
    std::lock_guard hold(m_lock);
    return m_isAnswered;
}

ClipboardBytes ClipboardQuestion::Take()
{
    std::lock_guard hold(m_lock);
    return m_hasData ? std::make_shared<const std::string>(std::move(m_data)) : nullptr;
}

void ClipboardQuestion::Progress()
{
    std::lock_guard hold(m_lock);
    m_parts++;
    m_changed.notify_all();
}

void ClipboardQuestion::Answer(bool hasData, std::string data)
{
    std::lock_guard hold(m_lock);
    m_isAnswered = true;
    m_hasData = hasData;
    m_data = std::move(data);
    m_changed.notify_all();
}

// ---- What is there

OfferedClipboard OwnClipboard()
{
    std::lock_guard hold(State().lock);
    return State().own;
}

void PutOnClipboard(OfferedClipboard offer)
{
    OfferedClipboard before = offer;
    {
        std::lock_guard hold(State().lock);
        std::swap(State().own, before);
    }
    OfferClipboard(std::move(offer));
    ForgetDataObject(before);
}

void ClipboardIsTaken(const OfferedClipboard& from)
{
    {
        std::lock_guard hold(State().lock);
        if (State().own != from) // the program has set it anew meanwhile
            return;
        State().own.reset();
    }
    ForgetDataObject(from);
}

std::vector<std::string> SharedNamesOnClipboard()
{
    std::vector<std::string> names;
    if (const OfferedClipboard own = OwnClipboard()) {
        for (const ClipboardForm& form : own->forms)
            names.push_back(form.name);
        return names;
    }
    std::string lines;
    const auto question = std::make_shared<ClipboardQuestion>(std::vector<std::string>());
    if (!AskClipboard(question) || !question->Wait(lines))
        return names;
    for (size_t at = 0, end; (end = lines.find('\n', at)) != lines.npos; at = end + 1)
        names.push_back(lines.substr(at, end - at));
    return names;
}

HGLOBAL FetchFromClipboard(UINT format)
{
    const std::vector<std::string> names = SharedNamesOf(format);
    std::string data;
    return names.empty() || !FetchForm(names, data) || data.empty() ? nullptr : FromShared(format, data);
}

// ---- The calls

BOOL WINAPI OpenClipboard(HWND)
{
    ClipboardState& state = State();
    std::lock_guard hold(state.lock);
    if (state.openedBy && state.openedBy != GetCurrentThreadId())
        return FALSE;
    state.openedBy = GetCurrentThreadId();
    for (const HGLOBAL block : state.handed)
        GlobalFree(block);
    state.handed.clear();
    return TRUE;
}

BOOL WINAPI CloseClipboard()
{
    std::lock_guard hold(State().lock);
    return State().openedBy == GetCurrentThreadId() && std::exchange(State().openedBy, 0);
}

BOOL WINAPI EmptyClipboard()
{
    if (!IsOpenHere())
        return FALSE;
    PutOnClipboard(std::make_shared<const ClipboardOffer>());
    return TRUE;
}

HANDLE WINAPI SetClipboardData(UINT format, HANDLE data)
{
    const std::vector<std::string> names = SharedNamesOf(format);
    const void* bytes = data && IsOpenHere() && !names.empty() ? GlobalLock(data) : nullptr;
    if (!bytes)
        return nullptr;
    const OfferedClipboard own = OwnClipboard();
    const auto offer = own ? std::make_shared<ClipboardOffer>(*own) : std::make_shared<ClipboardOffer>();
    const bool isPoorer = format == CF_TEXT && offer->Find(names[0]);
    if (!isPoorer) {
        std::erase_if(offer->forms, [&](const ClipboardForm& form) { return form.name == names[0]; });
        offer->forms.push_back({ names[0],
            std::make_shared<const std::string>(
                ToShared(format, { static_cast<const char*>(bytes), GlobalSize(data) })) });
        PutOnClipboard(offer);
    }
    GlobalUnlock(data);
    GlobalFree(data); // the clipboard's since it took it
    return data;
}

HANDLE WINAPI GetClipboardData(UINT format)
{
    if (!IsOpenHere())
        return nullptr;
    const HGLOBAL block = FetchFromClipboard(format); // whoever makes the data may open the clipboard, too
    std::lock_guard hold(State().lock);
    return State().handed.emplace_back(block);
}

BOOL WINAPI IsClipboardFormatAvailable(UINT format)
{
    const std::vector<std::string> names = SharedNamesOf(format);
    if (names.empty())
        return FALSE;
    const std::vector<std::string> offered = SharedNamesOnClipboard();
    return std::ranges::find_first_of(offered, names) != offered.end();
}
