// Which node a click means. Siblings are asked in their order and the last hit wins,
// since it covers the others.

#include "display/SObject.h"

#include "display/node/HitSearch.h"
#include "display/node/ScratchNode.h"
#include "display/node/StackSpace.h"
#include "player/ButtonRecords.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "player/ScriptThread.h"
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
    const HitSearch search(stagePoint, searchKind);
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
    FindTarget(search, result, place);
}

void SObject::FindTargetInChildren(const HitSearch& search, SObject*& result, HitPlace& place, bool alsoMasks)
{
    MaskedRange masked;
    for (SObject* child = firstChild; child; child = child->nextSibling) {
        if (masked.Contains(*child) || (child->props->clipDepth && !child->HitTestShape(place.transform, place.point)))
            masked.Extend(*child);
        else if (!child->props->clipDepth)
            child->FindTarget(search, result, place);
    }
    if (!alsoMasks)
        return;
    const bool maskMode = place.maskMode;
    place.maskMode = true;
    for (SObject* child = firstChild; child;) {
        if (child->props->clipDepth) {
            child->FindTarget(search, result, place);
            child = NextMask(child);
        } else {
            child = child->nextSibling;
        }
    }
    place.maskMode = maskMode;
}

void SObject::FindTarget(const HitSearch& search, SObject*& result, HitPlace& outer)
{
    HitPlace place;
    if (!(flags & kVisible) || !HasStackSpace() || !EnterForHit(search, outer, place))
        return;
    const bool isSl3 = flags & kSl3Movie;
    const bool hasObject = GetScriptObject();

    if (IsClip(this) && (isSl3 || (scriptThread && hasObject))) {
        FindSpriteTarget(search, result, outer, place);
        return;
    }
    if (IsClip(this) && scriptThread && search.kind == kMouseTargets) {
        SObject* found = nullptr;
        FindTargetInChildren(search, found, place, false);
        if ((!found || IsClip(found)) && HitTestIn(search, outer, true))
            found = this;
        if (found)
            result = found;
        return;
    }
    if (IsButtonLike()) {
        if (HitTestButtonLike(search, outer, place.maskMode))
            result = this;
        return;
    }

    const bool isField = kind == kKindEditText && props->editText;
    if (isField) {
        if (isSl3 && (!(InteractiveFlags(this) & kMouseEnabled) || !MayBeHit(*this) || IsInsideButton()))
            return;
        if (HitTestField(place))
            result = this;
    } else if (kind == kKindTextLine && (isSl3 || hasObject)) {
        if (HitTestIn(search, outer, true))
            result = this;
    } else if (kind == kKindButton) {
        if (HitTestButton(search, place))
            result = this;
    }
    const bool linksFirst = isField && result == this && props->editText->HasImages();
    FindTargetInChildren(search, result, place, true);

    // A picture in the text doesn't take the click that belongs to a link.
    if (linksFirst && result != this && result->kind != kKindButton && !result->IsButtonLike()
        && HasLinkAt(place.point))
        result = this;
}

// ---- Clips

void SObject::FindSpriteTarget(const HitSearch& search, SObject*& result, HitPlace& outer, HitPlace& place)
{
    if (!MayBeHit(*this) || IsInsideButton())
        return;
    const uint32_t interactive = InteractiveFlags(this);
    if (interactive & kMouseChildren) {
        SObject* found = nullptr;
        FindTargetInChildren(search, found, place, true);
        if (found) {
            result = found;
            return;
        }
    }
    const bool hasObject = GetScriptObject();
    if (!(interactive & kMouseEnabled) || (kind == kKindRootMovie && hasObject))
        return;
    VmHostHooks* host = GetPlayer()->vmHost;
    SObject* area = host && hasObject ? host->getHitArea(this) : nullptr;
    if (area ? area->HitTestAsArea(search, place.maskMode) : HitTestIn(search, outer, true))
        result = this;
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
    Scale9Mapping mapping;
    const Scale9Mapping* scale9 = GetScale9Mapping(transform, mapping, outer.scale9);
    bounds = GetLocalBounds(transform.matrix);
    return HitTestContent(transform, scale9, outer.point, false);
}
