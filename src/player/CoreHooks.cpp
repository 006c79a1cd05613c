#include "player/CoreHooks.h"

#include "swf/Geometry.h"

void EditTextHooks::GetBounds(IntRect& out)
{
    out.SetEmpty();
}
