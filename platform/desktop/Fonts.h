#pragma once

#include "platform/desktop/DeviceContext.h"

class FontObject : public GraphicsObject {
public:
    static constexpr DesktopType kType = DesktopType::Font;

    explicit FontObject(const LOGFONTW& font)
        : GraphicsObject(kType)
        , description(font)
    {
    }
    int Describe(int size, void* information) const override { return CopyDescription(description, size, information); }

    const LOGFONTW description;
};

// Of menus, dialogs and controls.
LOGFONTW DefaultGuiFont();
