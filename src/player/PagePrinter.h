#pragma once

#include "memory/FixedSizeHeap.h"
#include "swf/Geometry.h"

class ScriptThread;

// How a clip wants its frames on paper. Those that it labels "#p" are printed; without any, the
// one that is shown.
enum PrintFlags : int {
    kPrintAllFrames = 1,   // when none has such a label
    kPrintOneSize = 8,     // all pages show as much as the largest frame
    kPrintOwnSizes = 0x10, // each page shows just its frame
    kPrintPixels = 0x20
};

// A printer that the user has chosen, with a document that ends with the object. Lengths
// are in its dots.
class PagePrinter : public FixedObject {
public:
    virtual ~PagePrinter() = default;

    // What the clip shows, on a page of its own. The area is in twips around the clip and comes to
    // the page's corner, 72 pixels an inch. False: the printer doesn't go on.
    virtual bool PrintPage(ScriptThread* clip, const IntRect& area, bool asBitmap) = 0;

    int pageWidth = 0, pageHeight = 0; // that can be printed on
    int paperWidth = 0, paperHeight = 0;
    double dotsPerInchX = 72, dotsPerInchY = 72;
    bool isPortrait = true;
};
