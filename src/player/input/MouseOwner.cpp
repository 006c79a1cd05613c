#include "player/input/MouseOwner.h"

#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "player/NodeDrawing.h"
#include "player/StagePoints.h"
#include "player/input/MeantTarget.h"
#include "player/input/PlayerInput.h"
#include "player/input/UserEvent.h"
#include "player/movie/ScriptPlayer.h"

#include "display/HitTargets.h"
#include "display/SObject.h"
#include "raster/DrawTransform.h"

// What the host draws may be a number pad, unless nobody there hears the mouse.
static bool IsBackground(CorePlayer& player, SObject* node)
{
    while (node && !HearsMouse(player, node))
        node = node->parent;
    return !node;
}

static bool IsInSight(SObject& node, IntPoint pixel)
{
    DisplayContext& display = *DisplayContext::Of(&node);
    DrawTransform transform;
    transform.Reset(display.player);
    transform.matrix = display.GetScaledMatrix();
    return IsOpenAt(node, *display.stage, transform, { pixel.x * display.pixelScale, pixel.y * display.pixelScale });
}

// A guest chooses the size of its frame itself. So that counts only where the mouse is over nothing but what the
// guest lies in, and never over other things of its host.
static SecurityContext* FindGuestAround(CorePlayer& player, const SObject* target, IntPoint pixel)
{
    SecurityContext* found = nullptr;
    for (int i = 0; i < player.clipCount; i++) {
        ScriptThread* const clip = player.clips[i];
        const ScriptPlayer* const movie = clip ? clip->AsMovie() : nullptr;
        if (!movie || !movie->node || (target && !movie->node->HasAncestor(target)))
            continue;
        SecurityContext* const owner = movie->GetScriptContext();
        IntPoint point = DisplayContext::Of(movie->node)->ToStage(pixel);
        GlobalToLocal(movie->node, point);
        if (owner && !owner->OwnsStage() && movie->frameSize.ContainsPoint(point) && IsInSight(*movie->node, pixel))
            found = owner; // later ones mostly lie in front
    }
    return found;
}

SecurityContext* OwnerAtMouse(CorePlayer& player)
{
    const IntPoint pixel = player.input.mousePosition;
    SObject* const target = player.input.MouseTarget(pixel);
    SecurityContext* const owner = OwnerOf(player, target);
    if ((owner && !owner->OwnsStage()) || !HasContentOfOthers(player)
        || !IsBackground(player, player.mainDisplay->FindContentAt(pixel)))
        return owner;
    SecurityContext* const guest = FindGuestAround(player, target, pixel);
    return guest ? guest : owner;
}
