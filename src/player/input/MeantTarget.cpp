#include "player/input/MeantTarget.h"

#include "display/HitTargets.h"
#include "display/SObject.h"
#include "net/SecurityContext.h"
#include "player/CoreHooks.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "player/HitAreaAnswers.h"
#include "player/NodeDrawing.h"
#include "player/input/UserEvent.h"
#include "raster/DrawTransform.h"

namespace {

bool IsOf(CorePlayer& player, const SecurityContext* site, const SObject* node)
{
    return SecurityContext::CanAccess(site, OwnerOf(player, node), false);
}

bool IsGuest(CorePlayer& player, const SObject* node)
{
    const SecurityContext* const site = node->kind == kKindStage ? nullptr : OwnerOf(player, node);
    return site && !site->OwnsStage();
}

// The topmost node of a guest around one that is hit.
SObject* ContentAround(CorePlayer& player, const SecurityContext* site, SObject* node)
{
    while (node->parent && node->parent->kind != kKindStage && IsOf(player, site, node->parent))
        node = node->parent;
    return node;
}

// Backgrounds do not, nor does what the cover lies in.
bool WaitsForMouse(CorePlayer& player, SObject* node, const SObject& cover)
{
    while (node && !cover.HasAncestor(node) && !HearsMouse(player, node))
        node = node->parent;
    return node && !cover.HasAncestor(node);
}

SObject* TargetBehind(const TracedList<SObject>& covers, DisplayContext& display, IntPoint pixel, int searchKind)
{
    SObject* found;
    HitAreaAnswers answers(*CorePlayer::Of(display.stage));
    do {
        DrawTransform transform;
        transform.Reset(display.player);
        transform.matrix = display.GetScaledMatrix();
        found = FindHitTargetBehind(covers, *display.stage, transform,
            { pixel.x * display.pixelScale, pixel.y * display.pixelScale }, searchKind);
    } while (answers.Ask());
    return found;
}

} // namespace

bool HearsMouse(CorePlayer& player, SObject* node)
{
    constexpr uint32_t kButtonMode = 0x4, kHearsMouse = 0x200;
    return node->IsButtonLike() || node->kind == kKindButton || node->kind == kKindEditText
        || (player.vmHost && player.vmHost->getInteractiveFlags(node) & (kButtonMode | kHearsMouse));
}

SObject* LoadedContent(const SObject* node)
{
    SObject* const content = node->firstChild;
    return node->kind != kKindStage && content && content->kind == kKindRootMovie ? content : nullptr;
}

SObject* MeantTarget(DisplayContext& display, SObject* found, IntPoint pixel, int searchKind)
{
    CorePlayer& player = *CorePlayer::Of(display.stage);
    if (!HasContentOfOthers(player))
        return found;
    // From top to bottom: what is hit of each guest, and last what is hit of the opened movie.
    TracedList<SObject> hits, guests;
    for (SObject* hit = found; hit; hit = TargetBehind(guests, display, pixel, searchKind)) {
        hits.Add(player.collector, hit);
        SObject* const content = LoadedContent(hit);
        SObject* const shown = content && guests.Find(content) < 0 ? content : hit;
        if (!IsGuest(player, shown))
            break;
        guests.Add(player.collector, ContentAround(player, OwnerOf(player, shown), shown));
    }
    const auto waits = [&](int i) { return WaitsForMouse(player, hits.At(i), *guests.At(0)); };
    int last = hits.Count() - 1;
    while (last > 0 && !waits(last))
        last--;
    for (int i = 0; i < last; i++) {
        if ((i == 0 || waits(i)) && CanBeSeenAt(display, *guests.At(i), pixel))
            return hits.At(i);
    }
    return last > 0 && (last == guests.Count() || CanBeSeenAt(display, *guests.At(last), pixel)) ? hits.At(last)
                                                                                                 : found;
}

SObject* SeenTarget(DisplayContext& display, SObject* found, IntPoint pixel)
{
    CorePlayer& player = *CorePlayer::Of(display.stage);
    TracedList<SObject> guests;
    for (SObject* hit = found; hit; hit = TargetBehind(guests, display, pixel, SObject::kMouseTargets)) {
        if (!IsGuest(player, hit))
            return hit;
        guests.Add(player.collector, ContentAround(player, OwnerOf(player, hit), hit));
        if (CanBeSeenAt(display, *guests.Last(), pixel))
            return hit;
    }
    return display.stage;
}
