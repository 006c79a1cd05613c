#pragma once

#include "commctrl.h"
#include "platform/desktop/DisplayLink.h"
#include "platform/desktop/Objects.h"

#include <mutex>

class ImageListObject : public DesktopObject {
public:
    static constexpr DesktopType kType = DesktopType::ImageList;

    explicit ImageListObject(SIZE size)
        : DesktopObject(kType)
        , size(size)
    {
    }

    const SIZE size; // of each image
    std::mutex lock;
    std::vector<std::shared_ptr<const IconPicture>> images; // null: an icon without a picture
};

// Into the rectangle, whatever size the picture has.
void PaintPicture(HDC dc, const RECT& rect, const IconPicture& picture);
