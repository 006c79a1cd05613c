#include "DataSource.h"
#include "platform/desktop/ClipboardContent.h"
#include "platform/desktop/ClipboardForms.h"
#include "platform/desktop/Desktop.h"
#include "platform/desktop/Display.h"
#include "winbase.h"

#include <algorithm>
#include <atomic>
#include <deque>

namespace {

constexpr UINT kRender = WM_USER + 1;
constexpr UINT kForget = WM_USER + 2;

struct OleState {
    // ---- of the thread that has it
    std::atomic<DWORD> thread = 0;
    int uses = 0;
    IDataObject* object = nullptr;
    std::vector<UINT> formats; // of the forms that are offered

    std::mutex lock;
    HWND window = nullptr; // brings that thread what others ask for
    OfferedClipboard offer;
    std::deque<std::shared_ptr<ClipboardQuestion>> questions;
};

OleState& State()
{
    static OleState* state = new OleState;
    return *state;
}

OfferedClipboard CurrentOffer()
{
    std::lock_guard hold(State().lock);
    return State().offer;
}

bool IsCurrent()
{
    const OfferedClipboard offer = CurrentOffer();
    return offer && offer == OwnClipboard();
}

void Post(UINT message)
{
    std::lock_guard hold(State().lock);
    if (State().window)
        PostMessageW(State().window, message, 0, 0);
}

void LetGo()
{
    {
        std::lock_guard hold(State().lock);
        State().offer.reset();
    }
    if (IDataObject* object = std::exchange(State().object, nullptr))
        object->Release();
}

void AnswerQuestions()
{
    OleState& state = State();
    for (;;) {
        std::unique_lock hold(state.lock);
        if (state.questions.empty())
            return;
        const std::shared_ptr<ClipboardQuestion> question = state.questions.front();
        state.questions.pop_front();
        hold.unlock();
        std::string data;
        const bool hasData = IsCurrent() && RenderOwnForm(question->names[0], data);
        question->Answer(hasData, std::move(data));
        DesktopAccess desktop;
        ShowOtherChange();
    }
}

LRESULT CALLBACK ServeOthers(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    if (message == kRender)
        AnswerQuestions();
    else if (message == kForget && !IsCurrent())
        LetGo();
    else
        return DefWindowProcW(window, message, wParam, lParam);
    return 0;
}

HWND MakeWindow()
{
    WNDCLASSEXW windowClass {};
    windowClass.cbSize = sizeof windowClass;
    windowClass.lpfnWndProc = ServeOthers;
    windowClass.lpszClassName = u"CLIPBRDWNDCLASS";
    RegisterClassExW(&windowClass);
    return CreateWindowExW(0, windowClass.lpszClassName, u"", WS_POPUP, 0, 0, 0, 0, nullptr, nullptr, nullptr, nullptr);
}

FORMATETC Describe(UINT format)
{
    return { format, nullptr, DVASPECT_CONTENT, -1, TYMED_HGLOBAL };
}

// ---- Data objects

class FormatList final : public ComObject<IEnumFORMATETC, IID_IEnumFORMATETC> {
public:
    FormatList(std::vector<FORMATETC> formats, size_t next)
        : m_formats(std::move(formats))
        , m_next(next)
    {
    }

    HRESULT Next(ULONG count, FORMATETC* formats, ULONG* fetched) override
    {
        ULONG done = 0;
        while (done < count && m_next < m_formats.size())
            formats[done++] = m_formats[m_next++];
        if (fetched)
            *fetched = done;
        return done < count ? S_FALSE : S_OK;
    }
    HRESULT Skip(ULONG count) override
    {
        const size_t left = m_formats.size() - m_next;
        m_next += std::min<size_t>(count, left);
        return count > left ? S_FALSE : S_OK;
    }
    HRESULT Reset() override
    {
        m_next = 0;
        return S_OK;
    }
    HRESULT Clone(IEnumFORMATETC** other) override
    {
        *other = new FormatList(m_formats, m_next);
        return S_OK;
    }

private:
    const std::vector<FORMATETC> m_formats;
    size_t m_next;
};

// What other programs offer.
class DataOfOthers final : public DataSource {
public:
    HRESULT GetData(const FORMATETC* format, STGMEDIUM* medium) override
    {
        *medium = { TYMED_HGLOBAL, format->tymed & TYMED_HGLOBAL ? FetchFromClipboard(format->cfFormat) : nullptr,
            nullptr };
        return medium->hGlobal ? S_OK : DV_E_FORMATETC;
    }
    HRESULT QueryGetData(const FORMATETC* format) override
    {
        return format->tymed & TYMED_HGLOBAL && IsClipboardFormatAvailable(format->cfFormat) ? S_OK : DV_E_FORMATETC;
    }
    HRESULT EnumFormatEtc(DWORD direction, IEnumFORMATETC** formats) override
    {
        if (direction != DATADIR_GET)
            return E_NOTIMPL;
        std::vector<FORMATETC> all;
        for (const std::string& name : SharedNamesOnClipboard()) {
            for (const UINT format : FormatsOf(name)) {
                if (std::ranges::find(all, format, &FORMATETC::cfFormat) == all.end())
                    all.push_back(Describe(format));
            }
        }
        return SHCreateStdEnumFmtEtc(UINT(all.size()), all.data(), formats);
    }
};

} // namespace

// ---- For other programs that ask

void RenderClipboardForm(const OfferedClipboard& offer, std::shared_ptr<ClipboardQuestion> question)
{
    {
        std::lock_guard hold(State().lock);
        if (State().offer == offer && State().window) {
            State().questions.push_back(std::move(question));
            PostMessageW(State().window, kRender, 0, 0);
            return;
        }
    }
    question->Answer(false);
}

bool RenderOwnForm(const std::string& name, std::string& data)
{
    OleState& state = State();
    if (!state.object || state.thread != GetCurrentThreadId())
        return false;
    const OfferedClipboard offer = CurrentOffer();
    const auto form = std::ranges::find(offer->forms, name, &ClipboardForm::name);
    if (form == offer->forms.end())
        return false;
    const FORMATETC wanted = Describe(state.formats[size_t(form - offer->forms.begin())]);
    IDataObject* object = state.object;
    object->AddRef(); // it may put another one there meanwhile
    STGMEDIUM medium {};
    const bool hasData = object->GetData(&wanted, &medium) == S_OK && medium.hGlobal;
    object->Release();
    if (hasData) {
        const auto* bytes = static_cast<const char*>(GlobalLock(medium.hGlobal));
        data = ToShared(wanted.cfFormat, { bytes, GlobalSize(medium.hGlobal) });
        GlobalUnlock(medium.hGlobal);
    }
    ReleaseStgMedium(&medium);
    return hasData;
}

void ForgetDataObject(const OfferedClipboard& offer)
{
    if (offer && CurrentOffer() == offer)
        Post(kForget);
}

// ---- The calls

HRESULT WINAPI SHCreateStdEnumFmtEtc(UINT count, const FORMATETC* formats, IEnumFORMATETC** enumerator)
{
    *enumerator = new FormatList({ formats, formats + count }, 0);
    return S_OK;
}

HRESULT WINAPI OleInitialize(LPVOID)
{
    OleState& state = State();
    DWORD nobody = 0;
    if (!state.thread.compare_exchange_strong(nobody, GetCurrentThreadId()) && nobody != GetCurrentThreadId())
        return E_UNEXPECTED;
    if (state.uses++ > 0)
        return S_FALSE;
    const HWND window = MakeWindow();
    std::lock_guard hold(state.lock);
    state.window = window;
    return S_OK;
}

void WINAPI OleUninitialize()
{
    OleState& state = State();
    if (state.thread != GetCurrentThreadId() || --state.uses > 0)
        return;
    OleFlushClipboard();
    LetGo();
    HWND window;
    {
        std::lock_guard hold(state.lock);
        window = std::exchange(state.window, nullptr);
        for (const auto& question : std::exchange(state.questions, {}))
            question->Answer(false);
    }
    DestroyWindow(window);
    state.thread = 0;
}

HRESULT WINAPI OleSetClipboard(IDataObject* object)
{
    OleState& state = State();
    if (state.thread != GetCurrentThreadId())
        return CLIPBRD_E_CANT_OPEN;
    const auto offer = std::make_shared<ClipboardOffer>();
    std::vector<UINT> formats;
    IEnumFORMATETC* all = nullptr;
    if (object && object->EnumFormatEtc(DATADIR_GET, &all) == S_OK) {
        FORMATETC each;
        while (all->Next(1, &each, nullptr) == S_OK) {
            const std::vector<std::string> names = SharedNamesOf(each.cfFormat);
            if (names.empty())
                continue;
            const auto found = std::ranges::find(offer->forms, names[0], &ClipboardForm::name);
            if (found == offer->forms.end()) {
                offer->forms.push_back({ names[0], nullptr });
                formats.push_back(each.cfFormat);
            } else if (each.cfFormat == CF_UNICODETEXT) { // it says more than CF_TEXT
                formats[size_t(found - offer->forms.begin())] = CF_UNICODETEXT;
            }
        }
        all->Release();
    }
    if (object)
        object->AddRef();
    IDataObject* before = std::exchange(state.object, object);
    state.formats = std::move(formats);
    {
        std::lock_guard hold(state.lock);
        state.offer = offer;
    }
    PutOnClipboard(offer);
    if (before)
        before->Release();
    return S_OK;
}

HRESULT WINAPI OleGetClipboard(IDataObject** object)
{
    const bool isOwn = State().thread == GetCurrentThreadId() && State().object && IsCurrent();
    *object = isOwn ? State().object : new DataOfOthers;
    if (isOwn)
        (*object)->AddRef();
    return S_OK;
}

HRESULT WINAPI OleIsCurrentClipboard(IDataObject* object)
{
    return object && State().object == object && IsCurrent() ? S_OK : S_FALSE;
}

HRESULT WINAPI OleFlushClipboard()
{
    if (State().thread != GetCurrentThreadId() || !State().object || !IsCurrent())
        return S_OK;
    const auto offer = std::make_shared<ClipboardOffer>();
    const OfferedClipboard promised = CurrentOffer();
    for (const ClipboardForm& form : promised->forms) {
        std::string data;
        if (RenderOwnForm(form.name, data))
            offer->forms.push_back({ form.name, std::make_shared<const std::string>(std::move(data)) });
    }
    if (IsCurrent()) // the maker of the data may have put something else there
        PutOnClipboard(offer);
    LetGo();
    return S_OK;
}

void WINAPI ReleaseStgMedium(STGMEDIUM* medium)
{
    const STGMEDIUM given = std::exchange(*medium, {});
    if (given.pUnkForRelease)
        given.pUnkForRelease->Release();
    else if (given.tymed == TYMED_HGLOBAL)
        GlobalFree(given.hGlobal);
}

HRESULT WINAPI CopyStgMedium(const STGMEDIUM* from, STGMEDIUM* to)
{
    *to = { from->tymed, nullptr, nullptr };
    if (from->tymed == TYMED_NULL)
        return S_OK;
    if (from->tymed != TYMED_HGLOBAL)
        return E_INVALIDARG;
    const SIZE_T size = GlobalSize(from->hGlobal);
    to->hGlobal = GlobalAlloc(GMEM_MOVEABLE, size);
    void* copy = GlobalLock(to->hGlobal);
    if (!copy)
        return E_OUTOFMEMORY;
    memcpy(copy, GlobalLock(from->hGlobal), size);
    GlobalUnlock(from->hGlobal);
    GlobalUnlock(to->hGlobal);
    return S_OK;
}
