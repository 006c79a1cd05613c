#include "host/Rectangles.h"

#include "host/runtime/PlayerTrace.h"

#include <algorithm>

void IntRectToRECT(const IntRect& rect, RECT& out)
{
    out = {};
    if (rect.IsEmpty())
        return;
    if (rect.xmax < rect.xmin || rect.ymax < rect.ymin)
        PlayerTrace("Assert\n");
    out = { rect.xmin, rect.ymin, rect.xmax, rect.ymax };
}

void NormalizeRect(int x1, int y1, int x2, int y2, IntRect& out)
{
    out = { std::min(x1, x2), std::max(x1, x2), std::min(y1, y2), std::max(y1, y2) };
}
