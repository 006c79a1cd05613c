#include "scriptapi/events/PointerEvents.h"

#include "display/SObject.h"
#include "player/CorePlayer.h"
#include "player/FrameLoop.h"
#include "player/StagePoints.h"
#include "scriptapi/display/InteractiveObject.h"

double PointerEventObject::toStage(double x, double y, bool wantsY)
{
    const auto* const object = dynamic_cast<InteractiveObject*>(target.get());
    if (!object || !object->node())
        return 0;
    IntPoint point = { TruncateToInt(x * 20), TruncateToInt(y * 20) };
    LocalToGlobal(object->node(), point);
    return (wantsY ? point.y : point.x) / 20.0;
}

void PointerEventObject::updateAfterEvent()
{
    player()->frames.renderAfterEvent = true;
}
