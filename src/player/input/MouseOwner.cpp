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

static IntRect RectOnStage(SObject* node, const IntRect& rect)
{
    IntRect found;
    for (int corner = 0; corner < 4; corner++) {
        IntPoint point = RectGetAnchorPoint(rect, corner);
        LocalToGlobal(node, point);
        found.AddPoint(point);
    }
    return found;
}

static IntRect VisibleStage(DisplayContext& display)
{
    int width, height;
    display.GetStageSize(width, height);
    IntRect view = { 0, width, 0, height };
    display.stageHost->GetViewRect(view);
    view.Inflate(-1); // the pixels at the edges may be covered in part
    const IntPoint begin = display.ToStage({ view.xmin, view.ymin }), end = display.ToStage({ view.xmax, view.ymax });
    return { begin.x, end.x, begin.y, end.y };
}

// Whether it is drawn behind all that is seen of the guest's frame, as no number pad is. Applications often listen to
// the mouse on their whole stage, so only what the guest doesn't lie in must be deaf to it.
static bool IsGroundOf(CorePlayer& player, SObject* node, const ScriptPlayer& guest)
{
    IntRect frame = RectOnStage(guest.node, guest.frameSize);
    frame.IntersectWith(VisibleStage(*player.mainDisplay));
    const bool isShown = guest.node->flags & SObject::kOnStage;
    if (!node || !isShown || !RectOnStage(node, node->GetCharacterBounds(Strokes::with)).ContainsRect(frame))
        return false;
    SObject* branch = nullptr; // of what holds both
    for (; !guest.node->HasAncestor(node); node = node->parent) {
        if (!node->parent || HearsMouse(player, node))
            return false;
        branch = node;
    }
    const bool isAround = !branch;
    while (branch && !guest.node->HasAncestor(branch))
        branch = static_cast<SObject*>(branch->nextSibling); // lies in front
    return isAround || branch;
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
// guest lies in or on, and never over other things of its host.
static SObject* FindGuestAround(CorePlayer& player, SObject* target, IntPoint pixel)
{
    SObject* found = nullptr;
    SObject* const content = player.mainDisplay->FindContentAt(pixel);
    const bool isBackground = IsBackground(player, content);
    for (int i = 0; i < player.clipCount; i++) {
        ScriptThread* const clip = player.clips[i];
        const ScriptPlayer* const movie = clip ? clip->AsMovie() : nullptr;
        if (!movie || !movie->node)
            continue;
        const SecurityContext* const owner = movie->GetScriptContext();
        IntPoint point = DisplayContext::Of(movie->node)->ToStage(pixel);
        GlobalToLocal(movie->node, point);
        if (owner && !owner->OwnsStage() && movie->frameSize.ContainsPoint(point)
            && (!target || movie->node->HasAncestor(target) || IsGroundOf(player, target, *movie))
            && (isBackground || IsGroundOf(player, content, *movie)) && IsInSight(*movie->node, pixel))
            found = movie->node; // later ones mostly lie in front
    }
    return found;
}

SObject* ContentAtMouse(CorePlayer& player)
{
    const IntPoint pixel = player.input.mousePosition;
    SObject* const target = player.input.MouseTarget(pixel);
    const SecurityContext* const owner = OwnerOf(player, target);
    if ((owner && !owner->OwnsStage()) || !HasContentOfOthers(player))
        return target;
    SObject* const guest = FindGuestAround(player, target, pixel);
    return guest ? guest : target;
}

SecurityContext* OwnerAtMouse(CorePlayer& player)
{
    return OwnerOf(player, ContentAtMouse(player));
}
