#pragma once

class ShapeParser;

// Turn the records of a shape character into the edges and fills of the parser's node.
// The parser stands at the style tables (shapes) or the offset of the end shape
// (morphs). False when the data is corrupt; what was read until then stays.

struct ShapeEdgeOptions {
    bool readStyles = true;   // false: the parser got its one fill already
    bool windingFill = false; // non-zero instead of even-odd
    bool isMeasured = false;  // no edges: the first rectangle of each fill's extra record gets its bounds
};

bool BuildShapeEdges(ShapeParser& parser, ShapeEdgeOptions options);
bool BuildMorphEdges(ShapeParser& parser, bool isMeasured = false);
