// Whether nodes cover a point.

#include "display/SObject.h"

#include "display/node/HitSearch.h"
#include "display/node/StackSpace.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "raster/DisplaySurface.h"
#include "raster/RRasterizer.h"

namespace {

bool IsInside(CorePlayer* player, const Matrix2D& toDevice, IntPoint point, const IntRect& bounds)
{
    Matrix2D back;
    return !bounds.IsEmpty() && MatrixInvert(toDevice, back, player)
        && bounds.ContainsPoint(MatrixTransformPoint(back, point));
}

} // namespace

// ---- On the way down

// Into the node's own space. False when the point hits nothing there.
bool SObject::EnterForHit(const HitSearch& search, HitPlace& outer, HitPlace& inner)
{
    inner.isCurrent = outer.isCurrent && !(flags & kMovedSinceUpdate);
    inner.maskMode = outer.maskMode || (flags & kIsMask);
    if (SObject* maskNode = flags & kIsMask ? nullptr : static_cast<SObject*>(props->maskLink)) {
        const bool insideOwnPicture = GetSwfVersion() >= 11 && IsCacheRequested()
            && props->cacheSurface->HasOwnPicture() && maskNode->HasAncestor(this);
        DrawTransform chain;
        maskNode->GetConcatenatedMatrix(chain, insideOwnPicture);
        if (!maskNode->HitTestShape(chain, outer.point))
            return false;
    }

    inner.transform.Combine(outer.transform, matrix, nullptr);
    inner.scale9 = GetScale9Mapping(inner.transform, inner.room.mapping, outer.scale9);
    inner.point = outer.point;
    if (Has3DTransform()) {
        inner.isCurrent = false;
        inner.point = search.stagePoint;
        return MapIntoPicture3D(inner.transform.matrix, &inner.point);
    }
    if (IsCacheApplied()) {
        inner.isCurrent = false;
        return EnterPicture(inner.transform, &inner.point);
    }
    return true;
}

// ---- A node's content

bool SObject::HitTestContent(DrawTransform& transform, const Scale9Mapping* scale9, IntPoint point, bool maskMode)
{
    CorePlayer* player = GetPlayer();
    if (kind == kKindEditText)
        return IsInside(player, transform.matrix, point, GetCharacterBounds(false));
    if (kind == kKindTextLine)
        return IsInside(player, transform.matrix, point, GetTextLineBounds());
    if (maskMode)
        return IsButtonLike() && HitTestAreas(transform, scale9, point);
    if (bounds.IsEmpty() || !bounds.ContainsPoint(point))
        return false;
    BuildRenderEdges(transform, scale9, EdgeForm::content);
    return EdgeListHitTest(cachedEdges, cachedFills, point);
}

// What the node covers as a mask. The transform is its own.
bool SObject::HitTestAreas(DrawTransform& transform, const Scale9Mapping* scale9, IntPoint point)
{
    if (!HasStackSpace())
        return false;
    BuildRenderEdges(transform, scale9, EdgeForm::areas);
    if (EdgeListHitTest(cachedEdges, cachedFills, point))
        return true;
    for (SObject* child = firstChild; child; child = child->nextSibling) {
        if (child->Has3DTransform())
            continue;
        DrawTransform inner;
        inner.Combine(transform, child->matrix, nullptr);
        Scale9Room room;
        if (child->HitTestAreas(inner, child->GetScale9Mapping(inner, room.mapping, scale9), point))
            return true;
    }
    return false;
}

bool SObject::HitTestShape(DrawTransform& outer, IntPoint point)
{
    if (Has3DTransform())
        return false;
    DrawTransform transform;
    transform.Combine(outer, matrix, nullptr);
    Scale9Room room;
    return HitTestAreas(transform, GetScale9Mapping(transform, room.mapping, nullptr), point);
}

// ---- A subtree

bool SObject::HitTest(DrawTransform& outer, IntPoint point, bool needsVisible, bool maskMode, TracedList<SObject>* hits)
{
    const HitSearch search(*this, point, 0, hits);
    HitPlace place;
    place.transform.matrix = outer.matrix;
    place.point = point;
    place.maskMode = maskMode;
    return HitTestIn(search, place, needsVisible);
}

bool SObject::HitTestIn(const HitSearch& search, HitPlace& outer, bool needsVisible)
{
    if ((needsVisible && !(flags & kVisible)) || !HasStackSpace())
        return false;
    if (search.hits)
        return HitTestSubtree(search, outer);

    // One bit for each mode says that there is an answer, the next one which.
    const int shift = outer.maskMode ? 2 : 0;
    const bool isKnown = lastHitSearch == search.id && (hitAnswers >> shift & 1);
    if (!isKnown) {
        const bool hit = HitTestSubtree(search, outer);
        if (lastHitSearch != search.id)
            hitAnswers = 0;
        lastHitSearch = search.id;
        hitAnswers |= uint8_t((hit ? 3 : 1) << shift);
    }
    return hitAnswers >> shift & 2;
}

bool SObject::HitTestSubtree(const HitSearch& search, HitPlace& outer)
{
    HitPlace place;
    if (!EnterForHit(search, outer, place))
        return false;
    const IntRect measured = bounds;
    if (!place.isCurrent && !place.maskMode && kind != kKindEditText && kind != kKindTextLine)
        bounds = GetLocalBounds(place.transform.matrix);
    bool hit = HitTestContent(place.transform, place.scale9, place.point, place.maskMode);
    bounds = measured;
    if (hit && !search.hits)
        return true;
    if (hit)
        search.hits->Add(Collector::Of(this), this);

    if (!(flags & kHasMasks)) {
        for (SObject* child = firstChild; child && (!hit || search.hits); child = child->nextSibling) {
            if (!place.IsFarFrom(search, *child))
                hit |= child->HitTestIn(search, place, true);
        }
        return hit;
    }

    MaskedRange masked;
    for (SObject* child = firstChild; child && (!hit || search.hits); child = child->nextSibling) {
        if (masked.Contains(*child) || (child->props->clipDepth && !child->HitTestShape(place.transform, place.point)))
            masked.Extend(*child);
        else if (!child->props->clipDepth)
            hit |= child->HitTestIn(search, place, true);
    }
    place.maskMode = true;
    for (SObject* child = firstChild; child && (!hit || search.hits);) {
        if (!child->props->clipDepth) {
            child = child->nextSibling;
            continue;
        }
        hit |= child->HitTestIn(search, place, true);
        child = NextMask(child);
    }
    return hit;
}
