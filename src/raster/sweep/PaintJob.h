#pragma once

#include "raster/REdge.h"
#include "raster/WidePixel.h"
#include "swf/Geometry.h"

#include <cstddef>
#include <cstdint>

class RFillStyle;
class TileEdges;
struct FillLayers;

// One fill in the order of one paint: slot 1 lies at the back, and the highest slot in
// front of everything. Slot 0 is the ground: always open, without a colour.
struct RFillSlot {
    enum Flag : uint8_t {
        kHides = 1,     // opaque and not clipped: nothing below it shows
        kSolid = 2,     // one colour that only has to be composed over what lies below
        kClip = 4,      // limits others and paints nothing
        kSpecial = 8,   // needs the pixels below: most blend modes, subpixel text
        kOpaque = 16,   // hides what lies below wherever it shows itself
        kColor = 32,    // has the same colour everywhere
        kSteady = 64,   // comes to the same colour wherever it lies over the same
        kGrouped = 128, // belongs to a blend group
    };

    WidePixel color; // of solid fills; in a blend group with its colour transforms
    RFillStyle* fill;
    const FillLayers* layers; // null outside of blend groups
    uint32_t clip;            // slot of the clip fill that limits this one; 0 for none
    uint32_t clipGroup;       // of a clip fill: the slot that counts the open areas
    uint32_t groupId;         // of the outermost blend group
    // The BlendMode in which a colour is laid over the rest where nothing else of its group shows; kBlendModeCount when
    // it takes more than that.
    uint8_t groupBlend;
    uint8_t flags;
};

// All that the bands of a paint share. Nothing in it changes while they run.
struct RPaintJob {
    // The target.
    uint8_t* pixels = nullptr; // null: nothing is painted
    ptrdiff_t rowBytes = 0;
    int height = 0;
    int format = 0; // SurfaceFormat
    int offsetX = 0;
    bool bottomUp = false;
    bool clearsRows = false; // the target's pixels are old ones: a surface on the graphics card
    IntRect area;            // pixels that are painted, maxima exclusive

    int scale = 4;
    int scaleShift = 2;
    int maxStack = 24; // fills that are composed at one place
    bool keepTarget = false;
    bool targetIsLayer = false;
    bool linearLight = false;
    bool opaqueTarget = false; // pixels of a target without alpha count as opaque

    // Edges by their first sub-row, counted from the top of the clip.
    REdge* const* buckets = nullptr;
    int firstRow = 0; // sub-row of the first bucket

    // The same edges for a TilePainter; null when the sweep paints all.
    const TileEdges* tiles = nullptr;

    const RFillSlot* slots = nullptr;
    uint32_t slotCount = 0;
    const uint64_t* hides = nullptr; // a bit for each slot that hides what lies below
    bool plain = true;               // all fills are opaque colours without a clip
    uint32_t serial = 0;             // of the paint; fills remember it with their slot

    int Width() const { return area.xmax - area.xmin; }
    uint8_t* Row(int y) const { return pixels + (bottomUp ? height - 1 - y : y) * rowBytes; }
};
