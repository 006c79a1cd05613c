#pragma once

#include "display/Geometry.h"
#include "raster/BitmapImage.h"

class SObject;

// The pixels that scripts work on; shared by everything that shows them. Counted.
class PlayerBitmapData : public FixedObject {
public:
    PlayerBitmapData() = default;

    void AddUser(SObject* user) { m_references++; }
    void Release(SObject* user)
    {
        if (--m_references == 0)
            delete this;
    }

    BitmapImage* GetImage() { return image.width > 0 && image.height > 0 ? &image : nullptr; }
    int GetWidth() const { return image.width; }
    int GetHeight() const { return image.height; }

    BitmapImage image;

private:
    ~PlayerBitmapData() = default;

    int m_references = 1;
};
