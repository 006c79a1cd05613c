#include "platform/desktop/TaskbarList.h"

#include "ComObject.h"
#include "platform/desktop/Desktop.h"
#include "platform/desktop/Display.h"
#include "platform/desktop/Icons.h"

#include <algorithm>

namespace {

constexpr int kUsualSize = 32;

class TaskbarList final : public ComObject<ITaskbarList3, IID_ITaskbarList3> {
public:
    HRESULT SetProgressValue(HWND window, ULONGLONG completed, ULONGLONG total) override
    {
        return Change(window, [=](TaskbarMarks& marks) {
            marks.part = total ? std::min(double(completed) / double(total), 1.0) : 0;
            // A value alone shows a bar.
            if (marks.state == TBPF_NOPROGRESS || marks.state == TBPF_INDETERMINATE)
                marks.state = TBPF_NORMAL;
        });
    }
    HRESULT SetProgressState(HWND window, TBPFLAG state) override
    {
        return Change(window, [=](TaskbarMarks& marks) { marks.state = state; });
    }
    HRESULT SetOverlayIcon(HWND window, HICON icon, LPCWSTR) override
    {
        const ObjectRef<IconObject> object = icon ? FindDesktopObject<IconObject>(icon) : ObjectRef<IconObject>();
        if (icon && !object)
            return E_INVALIDARG;
        return Change(window, [&](TaskbarMarks& marks) { marks.overlay = object ? object->picture : nullptr; });
    }

private:
    template <class Body> static HRESULT Change(HWND window, const Body& body)
    {
        DesktopAccess desktop;
        DesktopWindow* const found = desktop->Find(window);
        if (!found || found->IsForeign())
            return E_INVALIDARG;
        if (!found->taskbarMarks)
            found->taskbarMarks = std::make_shared<TaskbarMarks>();
        body(*found->taskbarMarks);
        ShowChange(*found, kIconChanged);
        return S_OK;
    }
};

void Fill(IconPicture& picture, const RECT& rect, uint32_t colour)
{
    for (LONG y = rect.top; y < rect.bottom; y++)
        std::fill_n(picture.pixels.begin() + y * picture.width + rect.left, rect.right - rect.left, colour);
}

void Shrink(IconPicture& picture, const RECT& to, const IconPicture& from)
{
    const LONG width = to.right - to.left, height = to.bottom - to.top;
    for (LONG y = 0; y < height; y++) {
        for (LONG x = 0; x < width; x++) {
            const uint32_t pixel = from.pixels[size_t(y * from.height / height * from.width + x * from.width / width)];
            if (pixel >> 24 >= 0x80)
                picture.pixels[size_t((to.top + y) * picture.width + to.left + x)] = pixel;
        }
    }
}

} // namespace

HRESULT MakeTaskbarList(REFIID interfaceId, void** object)
{
    ITaskbarList3* const list = new TaskbarList;
    const HRESULT result = list->QueryInterface(interfaceId, object);
    list->Release();
    return result;
}

std::shared_ptr<const IconPicture> MarkIcon(std::shared_ptr<const IconPicture> icon, const TaskbarMarks& marks)
{
    constexpr uint32_t kGround = 0xffe0e0e0, kGreen = 0xff06b025, kRed = 0xffd23b3b, kYellow = 0xffdab320;
    if (marks.state == TBPF_NOPROGRESS && !marks.overlay)
        return icon;
    auto marked = std::make_shared<IconPicture>(icon ? *icon : IconPicture());
    if (!icon) {
        marked->width = marked->height = kUsualSize;
        marked->pixels.resize(size_t(kUsualSize) * kUsualSize);
    }
    if (marked->larger)
        marked->larger = MarkIcon(marked->larger, marks);
    const LONG width = marked->width, height = marked->height;
    const LONG bar = marks.state == TBPF_NOPROGRESS ? 0 : std::max<LONG>(height / 6, 1);
    if (marks.overlay && marks.overlay->width > 0 && marks.overlay->height > 0)
        Shrink(*marked, { width / 2, height / 2 - bar, width, height - bar }, *marks.overlay);
    if (bar) {
        const uint32_t colour = marks.state == TBPF_ERROR ? kRed : marks.state == TBPF_PAUSED ? kYellow : kGreen;
        const bool isUnknown = marks.state == TBPF_INDETERMINATE;
        const LONG from = isUnknown ? width / 3 : 0;
        const LONG to = isUnknown ? width * 2 / 3 : LONG(marks.part * double(width) + 0.5);
        Fill(*marked, { 0, height - bar, width, height }, kGround);
        Fill(*marked, { from, height - bar, to, height }, colour);
    }
    return marked;
}
