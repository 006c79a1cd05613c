#pragma once

#include "swf/Geometry.h"

#include <vector>

class SObject;
class TextHooks;
struct DrawTransform;
struct PrintedPages;

// The colour of the paper behind a clip.
uint32_t GroundOfPage(const SObject& clip);

// Prints what a clip shows as areas of colour, sharp at any size, and masks as their outlines.
// What isn't made of plain colours (bitmaps, gradients, filters) comes as pictures among them. What
// mixes with all that lies below it, or looks different by itself, comes as a picture of that part of
// the page.
class ShapePrinter {
public:
    // area: twips of what surrounds the clip. scale: points on the paper for a pixel there.
    ShapePrinter(PrintedPages* pages, SObject& clip, const IntRect& area, double scale);
    ~ShapePrinter();
    ShapePrinter(const ShapePrinter&) = delete;
    ShapePrinter& operator=(const ShapePrinter&) = delete;

    // The nodes that will come as pictures, with all that they hold. To be asked before Print.
    std::vector<const SObject*> FindPictures();
    void Print(bool asPixels); // asPixels: all of it is one picture

private:
    struct Mask;
    using Masks = std::vector<Mask>;

    void BeginMask(const Mask& mask) const;
    void EndMask() const;
    void SetPageMatrix(Matrix2D& out) const;
    // For each the whole clip is drawn, so from some number on the page comes as one picture.
    bool HasTooManyParts() const { return m_parts > 100; }
    bool AddOutline(SObject& mask, DrawTransform& transform, Mask& outline) const;
    bool FindMask(SObject& node, Mask& mask) const;
    bool FindClipLayers(SObject& node, DrawTransform& transform, Masks& masks) const;
    void PrintChildren(SObject& node, DrawTransform& transform, const Masks& clipLayers);
    void PrintNode(SObject& node, DrawTransform& transform);
    void PrintUnmasked(SObject& node, DrawTransform& transform);
    void PrintField(SObject& node, DrawTransform& transform);
    void PrintGround(SObject& node, const DrawTransform& transform);
    void PrintAsPicture(SObject& node, const DrawTransform& transform, bool isMaskedInside = false);

    PrintedPages* m_pages; // null: it is only found out what comes as a picture
    std::vector<const SObject*> m_pictures;
    int m_parts = 0; // of the page, as pictures
    SObject& m_clip;
    const IntRect m_area;
    const double m_scale;
    TextHooks* const m_text; // of the player; meanwhile glyphs are outlines, not pixels
};
