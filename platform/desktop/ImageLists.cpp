#include "platform/desktop/ImageLists.h"

#include "platform/desktop/Canvas.h"
#include "platform/desktop/Icons.h"

#include <algorithm>

HIMAGELIST WINAPI ImageList_Create(int width, int height, UINT, int, int)
{
    return static_cast<HIMAGELIST>(AddHandle(new ImageListObject({ width, height })));
}

BOOL WINAPI ImageList_Destroy(HIMAGELIST list)
{
    return FindDesktopObject<ImageListObject>(list) && RemoveHandle(list, ObjectKind::Desktop);
}

int WINAPI ImageList_ReplaceIcon(HIMAGELIST list, int index, HICON icon)
{
    const ObjectRef<ImageListObject> object = FindDesktopObject<ImageListObject>(list);
    if (!object)
        return -1;
    const ObjectRef<IconObject> found = icon ? FindDesktopObject<IconObject>(icon) : ObjectRef<IconObject>();
    std::lock_guard hold(object->lock);
    const int count = int(object->images.size());
    if (index < -1 || index >= count)
        return -1;
    if (index == -1) {
        object->images.emplace_back();
        index = count;
    }
    object->images[size_t(index)] = found ? found->picture : nullptr;
    return index;
}

BOOL WINAPI ImageList_Remove(HIMAGELIST list, int index)
{
    const ObjectRef<ImageListObject> object = FindDesktopObject<ImageListObject>(list);
    if (!object)
        return FALSE;
    std::lock_guard hold(object->lock);
    if (index < -1 || index >= int(object->images.size()))
        return FALSE;
    if (index == -1)
        object->images.clear();
    else
        object->images.erase(object->images.begin() + index);
    return TRUE;
}

int WINAPI ImageList_GetImageCount(HIMAGELIST list)
{
    const ObjectRef<ImageListObject> object = FindDesktopObject<ImageListObject>(list);
    if (!object)
        return 0;
    std::lock_guard hold(object->lock);
    return int(object->images.size());
}

// The mean of the pixels that fall into one.
static uint32_t Mean(const IconPicture& picture, const RECT& part)
{
    uint64_t alpha = 0, red = 0, green = 0, blue = 0;
    for (int y = part.top; y < part.bottom; y++) {
        for (int x = part.left; x < part.right; x++) {
            const uint32_t pixel = picture.pixels[size_t(y) * size_t(picture.width) + size_t(x)];
            const uint32_t weight = pixel >> 24;
            alpha += weight;
            red += (pixel >> 16 & 255) * weight;
            green += (pixel >> 8 & 255) * weight;
            blue += (pixel & 255) * weight;
        }
    }
    const uint64_t count = uint64_t(part.right - part.left) * uint64_t(part.bottom - part.top);
    return alpha ? uint32_t(alpha / count << 24 | red / alpha << 16 | green / alpha << 8 | blue / alpha) : 0;
}

void PaintPicture(HDC dc, const RECT& rect, const IconPicture& picture)
{
    const ObjectRef<ContextObject> context = FindDesktopObject<ContextObject>(dc);
    const int width = rect.right - rect.left;
    const int height = rect.bottom - rect.top;
    if (!context || picture.width <= 0 || picture.height <= 0)
        return;
    Canvas canvas(*context);
    for (int y = 0; y < height; y++) {
        for (int x = 0; x < width; x++) {
            RECT part = { x * picture.width / width, y * picture.height / height, (x + 1) * picture.width / width,
                (y + 1) * picture.height / height };
            part.right = std::max(part.right, part.left + 1);
            part.bottom = std::max(part.bottom, part.top + 1);
            const uint32_t pixel = Mean(picture, part);
            const uint8_t alpha = uint8_t(pixel >> 24);
            if (alpha)
                canvas.Blend(rect.left + x, rect.top + y, 1, 1, &alpha, 1, ColourOf(pixel));
        }
    }
}

BOOL WINAPI ImageList_Draw(HIMAGELIST list, int index, HDC dc, int x, int y, UINT)
{
    const ObjectRef<ImageListObject> object = FindDesktopObject<ImageListObject>(list);
    std::shared_ptr<const IconPicture> picture;
    if (object) {
        std::lock_guard hold(object->lock);
        if (index >= 0 && index < int(object->images.size()))
            picture = object->images[size_t(index)];
    }
    if (!picture)
        return FALSE;
    PaintPicture(dc, { x, y, x + object->size.cx, y + object->size.cy }, *picture);
    return TRUE;
}
