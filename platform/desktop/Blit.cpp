#include "platform/desktop/Canvas.h"
#include "platform/desktop/Composition.h"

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

void CopyFromScreen(Canvas& to, int x, int y, int width, int height, int sourceX, int sourceY)
{
    std::vector<uint32_t> pixels(size_t(width) * size_t(height));
    ReadScreen({ sourceX, sourceY, sourceX + width, sourceY + height }, pixels.data());
    for (int row = 0; row < height; row++)
        to.Write(x, y + row, width, &pixels[size_t(row) * size_t(width)]);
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
    if (from->target == ContextObject::Target::Screen) {
        Canvas canvas(*to);
        CopyFromScreen(canvas, x, y, width, height, sourceX, sourceY);
        return TRUE;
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
