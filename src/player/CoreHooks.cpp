#include "player/CoreHooks.h"

#include "display/Geometry.h"

void EditTextHooks::GetBounds(IntRect& out)
{
    out.SetEmpty();
}
