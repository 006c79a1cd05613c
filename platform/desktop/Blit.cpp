#include "platform/desktop/Canvas.h"
#include "platform/desktop/Composition.h"
#include "platform/desktop/Desktop.h"
#include "platform/desktop/Display.h"

#include <algorithm>

namespace {

constexpr int kMaxLength = 1 << 20;

bool IsSupported(DWORD operation)
{
    if ((operation & ~CAPTUREBLT) == SRCCOPY)
        return true;
    SetLastError(ERROR_NOT_SUPPORTED);
    return false;
}

// Pixels that are no canvas: read(pixels, pitch) fetches them.
template <class Read> bool CopyRead(Canvas& to, int x, int y, int width, int height, Read read)
{
    size_t pitch = size_t(width);
    if (uint32_t* const direct = to.Rows({ x, y, x + width, y + height }, pitch))
        return read(direct, pitch);
    std::vector<uint32_t> pixels(pitch * size_t(height));
    if (!read(pixels.data(), pitch))
        return false;
    for (int row = 0; row < height; row++)
        to.Write(x, y + row, width, &pixels[size_t(row) * pitch]);
    return true;
}

// A window of another program: its frame, and where the rectangle lies there. False for ours.
bool FindOther(const ContextObject& context, RECT& rect, unsigned long& frame, std::shared_ptr<WindowStore>& store)
{
    DesktopAccess desktop;
    const DesktopWindow* window = context.window ? desktop->Known(context.window) : nullptr;
    if (!window || !window->IsForeign())
        return false;
    frame = window->foreignFrame;
    store = window->store;
    rect = Moved(rect, window->inFrame.x, window->inFrame.y);
    return true;
}

bool ReadStore(const WindowStore& store, const RECT& rect, uint32_t* pixels, size_t pitch)
{
    const RECT part = Intersection(rect, { 0, 0, store.Width(), store.Height() });
    for (int y = part.top; y < part.bottom; y++)
        std::copy_n(store.Row(y) + part.left, part.right - part.left,
            pixels + size_t(y - rect.top) * pitch + (part.left - rect.left));
    return true;
}

void CopyPixels(Canvas& to, const Canvas& from, int x, int y, int width, int height, int sourceX, int sourceY)
{
    std::vector<uint32_t> buffer;
    // Within one picture the rows go in the order that reads each before it is overwritten.
    const bool isUpwards = y > sourceY;
    for (int i = 0; i < height; i++) {
        const int row = isUpwards ? height - 1 - i : i;
        const uint32_t* pixels = from.Peek(sourceX, sourceY + row, width);
        if (!pixels || to.Overlaps(from)) {
            buffer.resize(size_t(width));
            from.Read(sourceX, sourceY + row, width, buffer.data());
            pixels = buffer.data();
        }
        to.Write(x, y + row, width, pixels);
    }
}

} // namespace

BOOL WINAPI BitBlt(HDC dc, int x, int y, int width, int height, HDC source, int sourceX, int sourceY, DWORD operation)
{
    const ObjectRef<ContextObject> to = FindDesktopObject<ContextObject>(dc);
    const ObjectRef<ContextObject> from = FindDesktopObject<ContextObject>(source);
    if (!to || !from || !IsSupported(operation) || width > kMaxLength || height > kMaxLength)
        return FALSE;
    if (width <= 0 || height <= 0)
        return TRUE;
    RECT rect = { sourceX, sourceY, sourceX + width, sourceY + height };
    if (from->target == ContextObject::Target::Screen) {
        Canvas canvas(*to);
        return CopyRead(canvas, x, y, width, height,
            [&](uint32_t* pixels, size_t pitch) { return ReadScreen(rect, pixels, pitch); });
    }
    unsigned long frame = 0;
    std::shared_ptr<WindowStore> store;
    if (FindOther(*from, rect, frame, store)) {
        Canvas canvas(*to);
        return CopyRead(canvas, x, y, width, height, [&](uint32_t* pixels, size_t pitch) {
            return store ? ReadStore(*store, rect, pixels, pitch) : ReadOtherWindow(frame, rect, pixels, pitch);
        });
    }
    Canvas canvas(*to);
    CopyPixels(canvas, Canvas(*from), x, y, width, height, sourceX, sourceY);
    return TRUE;
}

BOOL WINAPI StretchBlt(HDC dc, int x, int y, int width, int height, HDC source, int sourceX, int sourceY,
    int sourceWidth, int sourceHeight, DWORD operation)
{
    if (width == sourceWidth && height == sourceHeight)
        return BitBlt(dc, x, y, width, height, source, sourceX, sourceY, operation);
    const ObjectRef<ContextObject> to = FindDesktopObject<ContextObject>(dc);
    const ObjectRef<ContextObject> from = FindDesktopObject<ContextObject>(source);
    if (!to || !from || !IsSupported(operation) || std::max(width, sourceWidth) > kMaxLength
        || std::max(height, sourceHeight) > kMaxLength)
        return FALSE;
    if (width <= 0 || height <= 0 || sourceWidth <= 0 || sourceHeight <= 0)
        return TRUE;
    Canvas canvas(*to);
    const Canvas picture(*from);
    std::vector<uint32_t> row(static_cast<size_t>(sourceWidth));
    std::vector<uint32_t> stretched(static_cast<size_t>(width));
    int rowRead = -1;
    for (int i = 0; i < height; i++) {
        const int wanted = int(int64_t(i) * sourceHeight / height);
        if (wanted != rowRead) {
            picture.Read(sourceX, sourceY + wanted, sourceWidth, row.data());
            for (int64_t column = 0; column < width; column++)
                stretched[size_t(column)] = row[size_t(column * sourceWidth / width)];
            rowRead = wanted;
        }
        canvas.Write(x, y + i, width, stretched.data());
    }
    return TRUE;
}

int WINAPI FillRect(HDC dc, const RECT* rect, HBRUSH brush)
{
    const ObjectRef<ContextObject> context = FindDesktopObject<ContextObject>(dc);
    if (!context)
        return 0;
    bool isHollow;
    const COLORREF colour = BrushColour(brush, isHollow);
    if (!isHollow)
        Canvas(*context).Fill(*rect, PixelOf(colour));
    return 1;
}
