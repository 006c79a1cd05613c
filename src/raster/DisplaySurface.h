#pragma once

#include "player/DisplayContext.h"

class FilterList;
class Node3DRecord;

// Why a display node is drawn through a record of its own, as scripts and placements
// ask for it.
struct CacheParams {
    enum Flag : uint32_t {
        kCacheAsBitmap = 0x2,
        kOpaqueBackground = 0x4,
        kScrollRect = 0x8,
        kFilters = 0x10, // also set for 3D
        k3D = 0x20,

        kAny = 0x3e,
        kKeepsPicture = 0x32, // the others are drawn directly
    };

    uint32_t flags = 0;
    int32_t scrollX = 0; // twips
    int32_t scrollY = 0;
    int32_t scrollWidth = 0;
    int32_t scrollHeight = 0;
    uint32_t backgroundColor = 0xffffffff;

    bool operator==(const CacheParams&) const = default;
};

// What a display node is drawn into: the surface of its display, or, for a node that
// is cached, filtered, masked by alpha or in 3D, a picture of its own.
class DisplaySurface : public RenderContext {
public:
    DisplaySurface(CorePlayer* player, DisplayContext* display, const CacheParams* params = nullptr);
    ~DisplaySurface() override;

    bool HasOwnPicture() const { return isCached && (current.flags & CacheParams::kKeepsPicture); }
    // The next frame draws the picture anew.
    void MarkForFullUpdate() { forceRedraw = true; }
    // Deletes the pictures; reset forgets the layout too.
    void FreeSurfaces(bool reset);
    void SetFiltersFromScript(ScriptObject* array);               // null: none; kFilters follows
    ScriptObject* GetFiltersForScript(ScriptThread* movie) const; // a new array, or null without filters
    // Clips the rasteriser to the scroll rectangle.
    void AddScrollClip(RRasterizer& rasterizer, RFillStyle*& clip);

    CacheParams current;              // what is asked for
    CacheParams applied;              // what the last frame was drawn with
    FilterList* filters = nullptr;    // owned
    Node3DRecord* record3D = nullptr; // owned; null for a flat node

    int32_t originX = 0; // sub-pixels; where the picture's top left lies on the display
    int32_t originY = 0;
    IntRect pictureRect;    // before the origin is applied
    Matrix2D pictureMatrix; // of the picture to the display
    bool forceRedraw = false;
    bool needsUpdate = false;
};
