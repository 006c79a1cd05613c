// Which node a click means. Siblings are asked in their order and the last hit wins,
// since it covers the others.

#include "display/SObject.h"

#include "display/node/HitSearch.h"
#include "display/node/ScratchNode.h"
#include "display/node/StackSpace.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "player/movie/ButtonRecords.h"
#include "player/movie/ScriptThread.h"
#include "raster/DisplaySurface.h"

namespace {

// What VmHostHooks::getInteractiveFlags answers.
constexpr uint32_t kMouseEnabled = 0x1;
constexpr uint32_t kMouseChildren = 0x2;

bool IsClip(const SObject* node)
{
    return node->kind == kKindSprite || node->kind == kKindRootMovie;
}

uint32_t InteractiveFlags(SObject* node)
{
    VmHostHooks* host = node ? node->GetPlayer()->vmHost : nullptr;
    return host && node->GetScriptObject() ? host->getInteractiveFlags(node) : kMouseEnabled | kMouseChildren;
}

// The parent and the stage may keep the mouse from their children.
bool MayBeHit(const SObject& node)
{
    return InteractiveFlags(node.parent) & InteractiveFlags(node.GetDisplay()->stage) & kMouseChildren;
}

// Scripts of SL1 give a clip a hit area by setting a property, which no change bit tells.
bool MayHaveHitAreas(const CorePlayer& player)
{
    return player.names.Contains(u"hitarea", 7);
}

} // namespace

void SObject::FindHitTarget(SObject*& result, DrawTransform& outer, const Scale9Mapping* scale9, IntPoint point,
    IntPoint stagePoint, bool maskMode, int searchKind)
{
    const HitSearch search(*this, stagePoint, searchKind);
    HitPlace place;
    place.transform.matrix = outer.matrix;
    place.scale9 = scale9;
    place.point = point;
    place.maskMode = maskMode;
    DisplayContext* display = GetDisplay();
    if (display->stage == this && !MayHaveHitAreas(*GetPlayer())) {
        Matrix2D view = display->GetScaledMatrix();
        place.isCurrent = MatrixNearlyEqualAny(view, place.transform.matrix, 0);
    }
    if (SObject* found = FindTarget(search, place))
        result = found;
}

SObject* SObject::FindTargetInChildren(const HitSearch& search, HitPlace& place, bool alsoMasks)
{
    SObject* found = nullptr;
    if (!(flags & kHasMasks)) {
        // The last one that is hit counts.
        for (SObject* child = lastChild; child && !found; child = child->previousSibling) {
            if (!place.IsFarFrom(search, *child))
                found = child->FindTarget(search, place);
        }
        return found;
    }

    const auto look = [&](SObject* child) {
        if (SObject* hit = child->FindTarget(search, place))
            found = hit;
    };
    MaskedRange masked;
    for (SObject* child = firstChild; child; child = child->nextSibling) {
        if (masked.Contains(*child) || (child->props->clipDepth && !child->HitTestShape(place.transform, place.point)))
            masked.Extend(*child);
        else if (!child->props->clipDepth)
            look(child);
    }
    const bool maskMode = place.maskMode;
    place.maskMode = true;
    for (SObject* child = firstChild; child && alsoMasks;) {
        if (child->props->clipDepth) {
            look(child);
            child = NextMask(child);
        } else {
            child = child->nextSibling;
        }
    }
    place.maskMode = maskMode;
    return found;
}

SObject* SObject::FindTarget(const HitSearch& search, HitPlace& outer)
{
    HitPlace place;
    if (!(flags & kVisible) || !HasStackSpace() || !EnterForHit(search, outer, place))
        return nullptr;
    const bool isSl3 = flags & kSl3Movie;
    const bool hasObject = GetScriptObject();

    if (IsClip(this) && (isSl3 || (scriptThread && hasObject)))
        return FindSpriteTarget(search, outer, place);
    if (IsClip(this) && scriptThread && search.kind == kMouseTargets) {
        SObject* found = FindTargetInChildren(search, place, false);
        return (!found || IsClip(found)) && HitTestIn(search, outer, true) ? this : found;
    }
    if (IsButtonLike())
        return HitTestButtonLike(search, outer, place.maskMode) ? this : nullptr;

    const bool isField = kind == kKindEditText && props->editText;
    bool isHit = false;
    if (isField) {
        if (isSl3 && (!(InteractiveFlags(this) & kMouseEnabled) || !MayBeHit(*this) || IsInsideButton()))
            return nullptr;
        isHit = HitTestField(place);
    } else if (kind == kKindTextLine) {
        isHit = (isSl3 || hasObject) && HitTestIn(search, outer, true);
    } else if (kind == kKindButton) {
        isHit = HitTestButton(search, place);
    }
    SObject* found = FindTargetInChildren(search, place, true);
    if (!found)
        return isHit ? this : nullptr;

    // A picture in the text doesn't take the click that belongs to a link.
    const bool linksFirst = isField && isHit && props->editText->HasImages() && found->kind != kKindButton;
    return linksFirst && !found->IsButtonLike() && HasLinkAt(place.point) ? this : found;
}

// ---- Clips

SObject* SObject::FindSpriteTarget(const HitSearch& search, HitPlace& outer, HitPlace& place)
{
    if (!MayBeHit(*this) || IsInsideButton())
        return nullptr;
    const uint32_t interactive = InteractiveFlags(this);
    if (interactive & kMouseChildren) {
        if (SObject* found = FindTargetInChildren(search, place, true))
            return found;
    }
    const bool hasObject = GetScriptObject();
    if (!(interactive & kMouseEnabled) || (kind == kKindRootMovie && hasObject))
        return nullptr;
    VmHostHooks* host = GetPlayer()->vmHost;
    SObject* area = host && hasObject ? host->getHitArea(this) : nullptr;
    const bool isHit = area ? area->HitTestAsArea(search, place.maskMode) : HitTestIn(search, outer, true);
    return isHit ? this : nullptr;
}

// Wherever the node lies, and visible or not.
bool SObject::HitTestAsArea(const HitSearch& search, bool maskMode)
{
    HitPlace place;
    place.point = search.stagePoint;
    place.maskMode = maskMode;
    return GetParentTransform(place.transform, &place.point) && HitTestIn(search, place, false);
}

bool SObject::HitTestButtonLike(const HitSearch& search, HitPlace& outer, bool maskMode)
{
    CorePlayer* player = GetPlayer();
    const ScriptValue area = MayHaveHitAreas(*player) ? GetScriptProperty("hitArea") : ScriptValue();
    ScriptThread* clip = area.IsUndefined() ? nullptr : player->FindTarget(scriptThread, area);
    SObject* areaNode = clip ? static_cast<SObject*>(clip->node) : nullptr;
    return areaNode ? areaNode->HitTestAsArea(search, maskMode) : HitTestIn(search, outer, true);
}

// ---- Text fields

bool SObject::HasLinkAt(IntPoint point)
{
    const int scale = GetAntialiasScale(GetDisplay(), GetPlayer());
    return props->editText->HasLinkAtPoint(point.x / scale, point.y / scale);
}

bool SObject::HitTestField(HitPlace& place)
{
    constexpr uint32_t kWasStatic = 0x400;
    constexpr uint32_t kNotSelectable = 0x1000;

    const uint32_t options = props->editText->GetFlags();
    const bool onlyLinks = (options & kNotSelectable) && (!(flags & kSl3Movie) || (options & kWasStatic));
    return onlyLinks ? HasLinkAt(place.point)
                     : HitTestContent(place.transform, place.scale9, place.point, place.maskMode);
}

// ---- Buttons

bool SObject::HitTestButton(const HitSearch& search, HitPlace& place)
{
    CorePlayer* player = GetPlayer();
    if (flags & kSl3Movie) {
        if (!GetScriptObject() || !player->vmHost || !(InteractiveFlags(this) & kMouseEnabled) || !MayBeHit(*this))
            return false;
        constexpr int kHitTestState = 4;
        SObject* area = player->vmHost->getStateNode(this, kHitTestState);
        const bool maskMode = place.maskMode;
        place.maskMode = false;
        const bool hit = area && area->HitTestIn(search, place, false);
        place.maskMode = maskMode;
        return hit;
    }
    ScriptThread* movie = character->movie;
    for (ButtonRecords records(character); movie && records.Next();) {
        CharacterDef* shown
            = records.states & ButtonRecords::kHitArea ? movie->FindCharacter(records.place.characterId) : nullptr;
        if (!shown)
            continue;
        ScratchNode scratch(*this, shown, records.place);
        if (scratch && scratch->HitTestContentIn(place))
            return true;
    }
    return false;
}

bool SObject::HitTestContentIn(HitPlace& outer)
{
    DrawTransform transform;
    transform.Combine(outer.transform, matrix, nullptr);
    Scale9Room room;
    const Scale9Mapping* scale9 = GetScale9Mapping(transform, room.mapping, outer.scale9);
    bounds = GetLocalBounds(transform.matrix);
    return HitTestContent(transform, scale9, outer.point, false);
}
