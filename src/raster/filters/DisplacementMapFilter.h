#pragma once

#include "raster/filters/BitmapFilter.h"

class PlayerBitmapData;

// Moves every pixel by what a map says: one of its channels by how much to the side, another by
// how much down. 128 stands for not at all.
struct DisplacementMapFilter : BitmapFilter {
    // What is seen where a pixel comes from outside the source.
    enum Mode : int { kWrap = 0, kClamp = 1, kIgnore = 2, kColor = 3 };

    DisplacementMapFilter() = default;
    DisplacementMapFilter(const DisplacementMapFilter& other);
    ~DisplacementMapFilter() override;

    int GetType() const override { return kDisplacementMapFilter; }
    BitmapFilter* Clone() const override;
    bool Equals(const BitmapFilter& other) const override;
    IntRect GetFilterRect(
        const IntRect& sourceBounds, const IntRect& input, int multiplier, const FilterScale& scale) const override;
    bool Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
        const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale& scale) const override;

    PlayerBitmapData* GetMap() const { return m_map; }
    void SetMap(PlayerBitmapData* map); // the filter uses it from now on; may be null

    IntPoint mapPoint;  // where the map's top left lies on the source
    int componentX = 0; // 1 red, 2 green, 4 blue, 8 alpha; others move nothing
    int componentY = 0;
    float scaleX = 0; // -65535 to 65535; pixels for 256 steps
    float scaleY = 0;
    int mode = kWrap;
    uint32_t color = 0; // of kColor

private:
    IntPoint GetReach(const FilterScale& scale) const;

    PlayerBitmapData* m_map = nullptr;
    mutable IntPoint m_largest; // steps that the map asks for
    mutable bool m_isScanned = false;
};

int DisplacementModeFromString(const char* name); // kWrap for names that mean nothing
const char* DisplacementModeToString(int mode);   // "unknown"
