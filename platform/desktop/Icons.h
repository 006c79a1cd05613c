#pragma once

#include "platform/desktop/DisplayLink.h"
#include "platform/desktop/Objects.h"

// A cursor or an icon.
class IconObject : public DesktopObject {
public:
    static constexpr DesktopType kType = DesktopType::Icon;

    IconObject(LONG_PTR shape, std::shared_ptr<const IconPicture> picture, bool isShared = false)
        : DesktopObject(kType)
        , shape(shape)
        , picture(std::move(picture))
        , isShared(isShared)
    {
    }

    const LONG_PTR shape;                             // IDC_...: a cursor that the display draws itself; else 0
    const std::shared_ptr<const IconPicture> picture; // null for those
    const bool isShared;                              // by all code that loads it: never destroyed
};
