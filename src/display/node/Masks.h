#pragma once

class DisplaySurface;
class RFillStyle;
class RRasterizer;
class SObject;
struct DrawTransform;
struct DrawingSpace;

// Masks; see Masks.cpp.

// Turns a mask into a clip for what is drawn in a space; clip is the one in force and becomes the new one.
void AddMaskClip(SObject& mask, const DrawingSpace& target, RRasterizer& rasterizer, RFillStyle*& clip);
// The same for what is drawn beside a mask of a timeline; the transform is their parent's.
void AddMaskClipBeside(SObject& mask, DrawTransform& outer, RRasterizer& rasterizer, RFillStyle*& clip);
