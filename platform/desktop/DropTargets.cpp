#include "platform/desktop/DropTargets.h"

#include "DataSource.h"
#include "platform/desktop/Desktop.h"
#include "platform/desktop/Display.h"
#include "shellapi.h"
#include "winbase.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <mutex>

namespace {

constexpr UINT kNews = WM_USER + 1;

// ---- The files as data

// Paths, each with a 0 behind it, and another 0 at the end.
HGLOBAL MakeBlock(const std::vector<std::u16string>& paths)
{
    std::u16string text;
    for (const std::u16string& path : paths)
        (text += path) += u'\0';
    const size_t size = (text.size() + 1) * sizeof(char16_t);
    const HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE, size);
    if (void* const to = block ? GlobalLock(block) : nullptr) {
        memcpy(to, text.c_str(), size);
        GlobalUnlock(block);
    }
    return block;
}

class DraggedData final : public DataSource {
public:
    explicit DraggedData(DraggedFiles files)
        : m_files(std::move(files))
    {
    }

    HRESULT GetData(const FORMATETC* format, STGMEDIUM* medium) override
    {
        *medium = {};
        if (QueryGetData(format) != S_OK)
            return DV_E_FORMATETC;
        medium->hGlobal = MakeBlock(*m_files);
        medium->tymed = medium->hGlobal ? TYMED_HGLOBAL : TYMED_NULL;
        return medium->hGlobal ? S_OK : E_OUTOFMEMORY;
    }
    HRESULT QueryGetData(const FORMATETC* format) override
    {
        return format->cfFormat == CF_HDROP && format->tymed & TYMED_HGLOBAL ? S_OK : DV_E_FORMATETC;
    }

private:
    const DraggedFiles m_files;
};

// ---- Targets

struct DropTarget {
    HWND window;
    IDropTarget* object;
};

struct DragNews {
    enum Kind { Over, Left, Dropped };
    Kind kind;
    HWND window;
    POINT point;
    DraggedFiles files;
};

struct DropState {
    std::mutex lock; // before the desktop's
    std::vector<DropTarget> targets;
    std::deque<DragNews> news;
    HWND messenger = nullptr; // brings the targets' thread the news

    // ---- of that thread
    DragNews current {}; // not on a frame, which a target may leave by a jump
    HWND over = nullptr;
    IDataObject* data = nullptr;
};

DropState& State()
{
    static DropState* state = new DropState;
    return *state;
}

IDropTarget* TargetOf(HWND window)
{
    std::lock_guard hold(State().lock);
    const auto found = std::ranges::find(State().targets, window, &DropTarget::window);
    return found == State().targets.end() ? nullptr : found->object;
}

void LetGo()
{
    State().over = nullptr;
    if (IDataObject* const data = std::exchange(State().data, nullptr))
        data->Release();
}

// Any of these calls may take the window away from its target.
void Tell(const DragNews& news)
{
    constexpr DWORD kNoKeys = 0;
    DropState& state = State();
    DWORD effect = DROPEFFECT_COPY;
    if (state.over && (state.over != news.window || news.kind == DragNews::Left)) {
        IDropTarget* const left = TargetOf(state.over);
        state.over = nullptr;
        if (left)
            left->DragLeave();
        LetGo();
    }
    if (news.kind == DragNews::Over && !state.over) {
        state.data = new DraggedData(news.files);
        state.over = news.window;
        if (IDropTarget* const target = TargetOf(news.window))
            target->DragEnter(state.data, kNoKeys, news.point, &effect);
    }
    IDropTarget* const target = state.over ? TargetOf(state.over) : nullptr;
    if (target && news.kind == DragNews::Over)
        target->DragOver(kNoKeys, news.point, &effect);
    if (news.kind != DragNews::Dropped)
        return;
    state.over = nullptr;
    if (target)
        target->Drop(state.data, kNoKeys, news.point, &effect);
    LetGo();
}

LRESULT CALLBACK BringNews(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    if (message != kNews)
        return DefWindowProcW(window, message, wParam, lParam);
    DropState& state = State();
    for (;;) {
        {
            std::lock_guard hold(state.lock);
            if (state.news.empty())
                return 0;
            state.current = std::move(state.news.front());
            state.news.pop_front();
        }
        Tell(state.current);
    }
}

void Enter(DragNews news)
{
    DropState& state = State();
    std::lock_guard hold(state.lock);
    const bool isMove = news.kind == DragNews::Over && !state.news.empty() && state.news.back().kind == DragNews::Over
        && state.news.back().window == news.window;
    if (isMove)
        state.news.back().point = news.point;
    else
        state.news.push_back(std::move(news));
    PostMessageW(state.messenger, kNews, 0, 0);
}

void TellDisplay(HWND window)
{
    DesktopAccess desktop;
    if (DesktopWindow* const found = desktop->Known(window))
        ShowChange(*found, kStyleChanged);
}

HWND MakeMessenger()
{
    WNDCLASSEXW windowClass {};
    windowClass.cbSize = sizeof windowClass;
    windowClass.lpfnWndProc = BringNews;
    windowClass.lpszClassName = u"OleDropMessenger";
    RegisterClassExW(&windowClass);
    return CreateWindowExW(0, windowClass.lpszClassName, u"", WS_POPUP, 0, 0, 0, 0, nullptr, nullptr, nullptr, nullptr);
}

} // namespace

bool TakesFiles(HWND topLevel)
{
    return TargetOf(topLevel);
}

bool TakesFilesNow(HWND topLevel)
{
    return TakesFiles(topLevel) && !(GetWindowLongPtrW(topLevel, GWL_STYLE) & WS_DISABLED)
        && !(GetWindowLongPtrW(topLevel, GWL_EXSTYLE) & WS_EX_LAYERED);
}

void EnterDrag(HWND topLevel, POINT point, DraggedFiles files)
{
    Enter({ DragNews::Over, topLevel, point, std::move(files) });
}

void EnterDragLeft(HWND topLevel)
{
    Enter({ DragNews::Left, topLevel, {}, nullptr });
}

void EnterDrop(HWND topLevel, POINT point)
{
    Enter({ DragNews::Dropped, topLevel, point, nullptr });
}

// ---- The calls

HRESULT WINAPI RegisterDragDrop(HWND window, IDropTarget* target)
{
    if (!IsWindow(window) || !target)
        return E_INVALIDARG;
    if (TargetOf(window))
        return DRAGDROP_E_ALREADYREGISTERED;
    const HWND messenger = IsWindow(State().messenger) ? State().messenger : MakeMessenger();
    target->AddRef();
    {
        std::lock_guard hold(State().lock);
        State().messenger = messenger;
        State().targets.push_back({ window, target });
    }
    TellDisplay(window);
    return S_OK;
}

HRESULT WINAPI RevokeDragDrop(HWND window)
{
    IDropTarget* const target = TargetOf(window);
    if (!target)
        return DRAGDROP_E_NOTREGISTERED;
    HWND idle = nullptr;
    {
        std::lock_guard hold(State().lock);
        std::erase_if(State().targets, [=](const DropTarget& each) { return each.window == window; });
        if (State().targets.empty()) {
            idle = std::exchange(State().messenger, nullptr);
            State().news.clear();
        }
    }
    if (State().over == window)
        LetGo();
    target->Release();
    TellDisplay(window);
    DestroyWindow(idle);
    return S_OK;
}

UINT WINAPI DragQueryFileW(HDROP files, UINT index, LPWSTR buffer, UINT size)
{
    constexpr UINT kCount = UINT(-1);
    const auto* path = static_cast<const char16_t*>(GlobalLock(files));
    UINT count = 0;
    for (; path && *path && count != index; count++)
        path += std::char_traits<char16_t>::length(path) + 1;
    const std::u16string_view found = path && index != kCount ? path : u"";
    const UINT length = UINT(std::min<size_t>(found.size(), buffer && size > 0 ? size - 1 : found.size()));
    if (buffer && size > 0) {
        found.copy(buffer, length);
        buffer[length] = 0;
    }
    GlobalUnlock(files);
    return index == kCount ? count : length;
}
