#include "host/Rectangles.h"

#include "runtime/PlayerTrace.h"

void IntRectToRECT(const IntRect& rect, RECT& out)
{
    out = {};
    if (rect.IsEmpty())
        return;
    if (rect.xmax < rect.xmin || rect.ymax < rect.ymin)
        TraceAssert();
    out = { rect.xmin, rect.ymin, rect.xmax, rect.ymax };
}
