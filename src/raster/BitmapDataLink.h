#pragma once

#include "raster/PlayerBitmapData.h"

// What ties one display object or fill to the BitmapData that it shows.
class BitmapDataLink : public FixedObject {
public:
    enum Snapping : int32_t { kSnapNever = 0, kSnapAlways = 1, kSnapUnscaled = 2 };

    // Takes the caller's reference.
    explicit BitmapDataLink(PlayerBitmapData* bitmap)
        : bitmap(bitmap)
    {
        bitmap->image.noMipLevels = false; // what is shown may be shown smaller
    }
    ~BitmapDataLink() { bitmap->Release(user); }
    BitmapDataLink(const BitmapDataLink&) = delete;
    BitmapDataLink& operator=(const BitmapDataLink&) = delete;

    void SetUser(BitmapUserHooks* object)
    {
        user = object;
        bitmap->AddUser(object);
        bitmap->Release(nullptr);
    }
    BitmapDataLink* CopyFor(BitmapUserHooks* object) const
    {
        bitmap->AddUser(object);
        auto* copy = new BitmapDataLink(bitmap);
        copy->user = object;
        copy->snapping = snapping;
        copy->smoothing = smoothing;
        return copy;
    }
    BitmapImage* GetImage() const { return bitmap->GetImage(); } // null without pixels

    void AddChangedRect(const IntRect& rect)
    {
        IntRect wider = rect;
        wider.Inflate(1);
        changedRect.UnionWith(wider);
    }

    PlayerBitmapData* bitmap;
    BitmapUserHooks* user = nullptr;
    IntRect changedRect; // pixels, since the last update
    int32_t snapping = kSnapUnscaled;
    bool smoothing = false;
};
