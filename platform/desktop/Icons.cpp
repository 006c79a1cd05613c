#include "platform/desktop/Icons.h"

#include "platform/desktop/Canvas.h"
#include "platform/desktop/IconDrawing.h"
#include "platform/desktop/IconFile.h"
#include "platform/kernel/Resources.h"

#include <algorithm>
#include <map>
#include <mutex>

namespace {

constexpr int kUsualSize = 32;
constexpr int kLargeSize = 96;

// The system's own cursors; each is made once and never destroyed.
HCURSOR SystemCursor(LONG_PTR shape)
{
    static std::mutex* lock = new std::mutex;
    static std::map<LONG_PTR, HCURSOR>* made = new std::map<LONG_PTR, HCURSOR>;
    std::lock_guard hold(*lock);
    HCURSOR& cursor = (*made)[shape];
    if (!cursor)
        cursor = static_cast<HCURSOR>(AddHandle(new IconObject(shape, nullptr, true)));
    return cursor;
}

HICON AddIcon(std::shared_ptr<const IconPicture> picture, bool isShared)
{
    return picture ? static_cast<HICON>(AddHandle(new IconObject(0, std::move(picture), isShared))) : nullptr;
}

std::shared_ptr<const IconPicture> ReadPictures(const ResourceEntry& file)
{
    const BYTE* const data = static_cast<const BYTE*>(file.data);
    const std::shared_ptr<const IconPicture> usual = ReadIconFile(data, file.size, kUsualSize);
    const std::shared_ptr<const IconPicture> large = ReadIconFile(data, file.size, kLargeSize);
    if (!usual || large->width <= usual->width)
        return usual;
    auto both = std::make_shared<IconPicture>(*usual);
    both->larger = large;
    return both;
}

// Each is made once, as the program never destroys it. Null, with an error, when there is none.
HICON LoadPicture(ResourceType type, WORD number)
{
    static std::mutex* lock = new std::mutex;
    static std::map<std::pair<ResourceType, WORD>, HICON>* made = new std::map<std::pair<ResourceType, WORD>, HICON>;
    std::lock_guard hold(*lock);
    HICON& icon = (*made)[{ type, number }];
    if (!icon) {
        const ResourceEntry* entry = FindResourceEntry(type, number);
        icon = AddIcon(entry ? ReadPictures(*entry) : SystemIcon(type == ResourceType::Icon ? number : 0), true);
    }
    if (!icon)
        SetLastError(ERROR_RESOURCE_NAME_NOT_FOUND);
    return icon;
}

BOOL Destroy(HANDLE handle)
{
    const ObjectRef<IconObject> icon = FindDesktopObject<IconObject>(handle);
    // Those that the system shares stay.
    return icon && (icon->isShared || RemoveHandle(handle, ObjectKind::Desktop));
}

} // namespace

HCURSOR WINAPI LoadCursorW(HINSTANCE instance, LPCWSTR name)
{
    if (!IS_INTRESOURCE(name)) {
        SetLastError(ERROR_RESOURCE_NAME_NOT_FOUND);
        return nullptr;
    }
    if (!instance)
        return SystemCursor(reinterpret_cast<LONG_PTR>(name));
    return static_cast<HCURSOR>(static_cast<void*>(LoadPicture(ResourceType::Cursor, WORD(ULONG_PTR(name)))));
}

HICON WINAPI LoadIconW(HINSTANCE, LPCWSTR name)
{
    if (!IS_INTRESOURCE(name)) {
        SetLastError(ERROR_RESOURCE_NAME_NOT_FOUND);
        return nullptr;
    }
    return LoadPicture(ResourceType::Icon, WORD(ULONG_PTR(name)));
}

// The colours, where the mask is black. Without colours the mask is twice as high:
// its lower half holds them.
HICON WINAPI CreateIconIndirect(PICONINFO information)
{
    const ObjectRef<BitmapObject> mask = FindDesktopObject<BitmapObject>(information->hbmMask);
    const ObjectRef<BitmapObject> colours
        = information->hbmColor ? FindDesktopObject<BitmapObject>(information->hbmColor) : mask;
    if (!mask || !colours)
        return nullptr;
    const bool isDouble = !information->hbmColor;
    auto picture = std::make_shared<IconPicture>();
    picture->width = colours->Width();
    picture->height = isDouble ? colours->Height() / 2 : colours->Height();
    if (!information->fIcon)
        picture->hotspot = { LONG(information->xHotspot), LONG(information->yHotspot) };
    if (mask->Width() < picture->width || mask->Height() < picture->height) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    picture->pixels.resize(size_t(picture->width) * size_t(picture->height));
    for (int y = 0; y < picture->height; y++)
        colours->Read(0, isDouble ? y + picture->height : y, picture->width,
            picture->pixels.data() + size_t(y) * size_t(picture->width));
    const bool hasAlpha = colours->BitsPerPixel() == 32
        && std::ranges::any_of(picture->pixels, [](uint32_t pixel) { return pixel >> 24 != 0; });
    std::vector<uint32_t> row(size_t(picture->width));
    for (int y = 0; y < picture->height && !hasAlpha; y++) {
        mask->Read(0, y, picture->width, row.data());
        for (int x = 0; x < picture->width; x++) {
            uint32_t& pixel = picture->pixels[size_t(y) * size_t(picture->width) + size_t(x)];
            pixel = row[size_t(x)] & 0xffffff ? 0 : pixel | 0xff000000;
        }
    }
    return AddIcon(std::move(picture), false);
}

BOOL WINAPI DestroyIcon(HICON icon)
{
    return Destroy(icon);
}

BOOL WINAPI DestroyCursor(HCURSOR cursor)
{
    return Destroy(cursor);
}

void PaintIcon(HDC dc, int x, int y, HICON icon)
{
    const ObjectRef<ContextObject> context = FindDesktopObject<ContextObject>(dc);
    const ObjectRef<IconObject> object = icon ? FindDesktopObject<IconObject>(icon) : ObjectRef<IconObject>();
    if (!context || !object || !object->picture)
        return;
    const IconPicture& picture = *object->picture;
    Canvas canvas(*context);
    for (int i = 0; i < picture.width * picture.height; i++) {
        const uint32_t pixel = picture.pixels[size_t(i)];
        const uint8_t alpha = uint8_t(pixel >> 24);
        if (alpha)
            canvas.Blend(x + i % picture.width, y + i / picture.width, 1, 1, &alpha, 1, ColourOf(pixel));
    }
}
