#include "platform/desktop/InputMethods.h"

#include "imm.h"
#include "platform/desktop/Desktop.h"
#include "platform/desktop/Display.h"
#include "platform/desktop/InputDoor.h"
#include "platform/desktop/MessageQueue.h"
#include "winbase.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <utility>

namespace {

// Guarded by the desktop's lock.
struct InputMethodState {
    unsigned last = 0;
    std::map<unsigned, ComposedText> waiting; // that messages are still to tell
    ComposedText now;
    std::u16string typed; // of now: what was there before any of it was converted
    std::u16string result;
    std::u16string reading; // of the result
};

InputMethodState& State()
{
    static InputMethodState* state = new InputMethodState;
    return *state;
}

// A clause is what looks alike.
std::vector<DWORD> ClausesOf(const ComposedText& composition)
{
    std::vector<DWORD> clauses;
    for (size_t i = 0; i < composition.text.size(); i++) {
        if (i == 0 || composition.attributes[i] != composition.attributes[i - 1])
            clauses.push_back(DWORD(i));
    }
    if (!clauses.empty())
        clauses.push_back(DWORD(composition.text.size()));
    return clauses;
}

void NoteTyped(InputMethodState& state)
{
    const ComposedText& now = state.now;
    if (now.step == ComposedText::Started)
        state.typed.clear();
    else if (!now.text.empty() && std::ranges::count(now.attributes, ATTR_INPUT) == ptrdiff_t(now.text.size()))
        state.typed = now.text;
}

bool IsOfThatText(const InputEvent& event)
{
    if (event.kind != InputKind::Composition || State().waiting[event.composition].step == ComposedText::Result)
        return false;
    ForgetComposition(event);
    return true;
}

template <class Items> LONG CopyItems(const Items& items, LPVOID buffer, DWORD size)
{
    const size_t bytes = items.size() * sizeof items[0];
    if (!buffer)
        return LONG(bytes);
    const size_t copied = std::min<size_t>(bytes, size);
    if (copied > 0)
        memcpy(buffer, items.data(), copied);
    return LONG(copied);
}

} // namespace

void EnterComposition(ComposedText composition, DWORD time)
{
    composition.attributes.resize(composition.text.size(), ATTR_INPUT);
    DesktopAccess desktop;
    const DesktopWindow* focus = desktop->Known(desktop->focus ? desktop->focus : desktop->active);
    if (!focus || !focus->queue)
        return;
    InputMethodState& state = State();
    InputEvent event {};
    event.kind = InputKind::Composition;
    event.time = time;
    event.point = desktop->cursorPoint;
    event.modifiers = desktop->modifiers;
    event.composition = ++state.last;
    state.waiting[state.last] = std::move(composition);
    focus->queue->input.push_back(event);
    Notify(*focus->queue, QS_KEY);
}

UINT MessageOf(const InputEvent& event, LPARAM& flags)
{
    flags = 0;
    switch (State().waiting[event.composition].step) {
    case ComposedText::Started:
        return WM_IME_STARTCOMPOSITION;
    case ComposedText::Ended:
        return WM_IME_ENDCOMPOSITION;
    case ComposedText::Changed:
        flags = GCS_COMPSTR | GCS_COMPATTR | GCS_COMPCLAUSE | GCS_CURSORPOS;
        return WM_IME_COMPOSITION;
    default:
        flags = GCS_RESULTSTR | GCS_RESULTREADSTR;
        return WM_IME_COMPOSITION;
    }
}

void BeginComposition(const InputEvent& event)
{
    InputMethodState& state = State();
    ComposedText& taken = state.waiting[event.composition];
    if (taken.step == ComposedText::Result) {
        state.result = std::move(taken.text);
        state.reading = std::exchange(state.typed, {});
    } else {
        state.now = std::move(taken);
        NoteTyped(state);
    }
    ForgetComposition(event);
}

void ForgetComposition(const InputEvent& event)
{
    State().waiting.erase(event.composition);
}

void TypeResult(HWND window)
{
    MessageQueue& queue = OwnQueue();
    DesktopAccess desktop;
    auto place = queue.input.begin();
    for (const char16_t unit : std::exchange(State().result, {})) {
        InputEvent character {};
        character.kind = InputKind::Character;
        character.time = GetTickCount();
        character.window = window;
        character.point = desktop->cursorPoint;
        character.text[0] = unit;
        character.keyData = 1;
        place = queue.input.insert(place, character) + 1;
    }
    Notify(queue, QS_KEY);
}

// ---- The calls. A context is the top-level window that it belongs to.

HIMC WINAPI ImmGetContext(HWND window)
{
    DesktopAccess desktop;
    DesktopWindow* found = desktop->Find(window);
    if (!found || found->IsForeign())
        return nullptr;
    const DesktopWindow& top = TopLevelOf(*found);
    return top.hasNoInputMethod ? nullptr : top.handle;
}

BOOL WINAPI ImmReleaseContext(HWND, HIMC)
{
    return TRUE;
}

BOOL WINAPI ImmAssociateContextEx(HWND window, HIMC, DWORD flags)
{
    DesktopAccess desktop;
    DesktopWindow* found = desktop->Find(window);
    if (!found || found->IsForeign())
        return FALSE;
    DesktopWindow& top = TopLevelOf(*found);
    const bool isOff = !(flags & IACE_DEFAULT);
    if (top.hasNoInputMethod != isOff) {
        top.hasNoInputMethod = isOff;
        ShowChange(top, kStyleChanged);
    }
    return TRUE;
}

LONG WINAPI ImmGetCompositionStringW(HIMC context, DWORD what, LPVOID buffer, DWORD size)
{
    DesktopAccess desktop;
    if (!context)
        return 0;
    const InputMethodState& state = State();
    switch (what) {
    case GCS_COMPSTR:
        return CopyItems(state.now.text, buffer, size);
    case GCS_COMPATTR:
        return CopyItems(state.now.attributes, buffer, size);
    case GCS_COMPCLAUSE:
        return CopyItems(ClausesOf(state.now), buffer, size);
    case GCS_CURSORPOS:
        return state.now.cursor;
    case GCS_RESULTSTR:
        return CopyItems(state.result, buffer, size);
    case GCS_RESULTREADSTR:
        return CopyItems(state.reading, buffer, size);
    default:
        return 0;
    }
}

BOOL WINAPI ImmNotifyIME(HIMC context, DWORD action, DWORD index, DWORD)
{
    if (!context || action != NI_COMPOSITIONSTR || (index != CPS_COMPLETE && index != CPS_CANCEL))
        return FALSE;
    HWND window;
    {
        DesktopAccess desktop;
        InputMethodState& state = State();
        if (state.now.text.empty())
            return TRUE;
        // What the method itself would make of it isn't waited for: the text as last seen counts.
        state.result = std::move(state.now.text);
        state.reading = std::exchange(state.typed, {});
        state.now = {};
        Order({ .kind = DisplayOrder::EndComposition, .window = HWND(context) });
        window = desktop->focus ? desktop->focus : HWND(context);
        // Nor are changes that are still on their way.
        if (const DesktopWindow* found = desktop->Known(window); found && found->queue)
            std::erase_if(found->queue->input, IsOfThatText);
        if (index == CPS_CANCEL)
            return TRUE;
    }
    SendMessageW(window, WM_IME_COMPOSITION, 0, GCS_RESULTSTR | GCS_RESULTREADSTR);
    return TRUE;
}
