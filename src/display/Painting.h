#pragma once

class RFillStyle;
class RRasterizer;
class TextRenderTarget;
struct DrawTransform;
struct Scale9Mapping;

// What the walk that paints a subtree hands from node to node.
struct Painting {
    RRasterizer& rasterizer;
    DrawTransform& transform;         // of the parent; once a node paints itself, its own
    RFillStyle* clip = nullptr;       // the one in force
    TextRenderTarget* text = nullptr; // for fonts of the platform; null: outlines
    const Scale9Mapping* scale9 = nullptr;

    Painting Under(RFillStyle* otherClip) const { return { rasterizer, transform, otherClip, text, scale9 }; }
};
