#include "player/HostWindowInterface.h"

bool HostWindowInterface::SetBoundsLeft(int x)
{
    IntRect bounds;
    GetBounds(bounds);
    bounds.xmax = WrapAdd(bounds.xmax, WrapSub(x, bounds.xmin));
    bounds.xmin = x;
    return SetBounds(bounds);
}

bool HostWindowInterface::SetBoundsTop(int y)
{
    IntRect bounds;
    GetBounds(bounds);
    bounds.ymax = WrapAdd(bounds.ymax, WrapSub(y, bounds.ymin));
    bounds.ymin = y;
    return SetBounds(bounds);
}

bool HostWindowInterface::SetBoundsWidth(int width)
{
    IntRect bounds;
    GetBounds(bounds);
    bounds.xmax = WrapAdd(bounds.xmin, width);
    return SetBounds(bounds);
}

bool HostWindowInterface::SetBoundsHeight(int height)
{
    IntRect bounds;
    GetBounds(bounds);
    bounds.ymax = WrapAdd(bounds.ymin, height);
    return SetBounds(bounds);
}
