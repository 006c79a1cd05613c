// Masks: a subtree whose areas, lines left out, let others show through. Its outlines
// are copied with clip fills in place of its own; the copies stay with the mask until
// the picture is painted.

#include "display/SObject.h"
#include "display/node/Changes.h"
#include "display/node/Pictures.h"

#include "display/DisplaySurface.h"
#include "display/Scale9Mapping.h"
#include "display/StageCanvas.h"
#include "display/node/StackSpace.h"
#include "raster/REdge.h"
#include "raster/RFillStyle.h"
#include "raster/RRasterizer.h"

#include <utility>

namespace {

RFillStyle* AddClipFill(RRasterizer& rasterizer, ShapeList& list, RFillStyle* group)
{
    auto* fill = new RFillStyle(&rasterizer);
    fill->SetKind(kFillClip);
    fill->blend = kBlendNormal;
    fill->clipGroup = group;
    fill->next = list.fills;
    list.fills = fill;
    return fill;
}

// Each area keeps its own winding rule; together they count for the group's fill.
void CopyAsClip(RRasterizer& rasterizer, const SObject& node, RFillStyle* group, ShapeList& list)
{
    // The fills that are copied paint nothing themselves, so they can remember their copy.
    for (RFillStyle* fill = node.cachedFills; fill; fill = fill->next)
        fill->clipGroup = AddClipFill(rasterizer, list, group);
    for (const REdge* edge = node.cachedEdges; edge; edge = edge->next) {
        auto* copy = new REdge(*edge);
        copy->fillA = edge->fillA->clipGroup;
        copy->fillB = edge->fillB ? edge->fillB->clipGroup : nullptr;
        copy->next = list.edges;
        list.edges = copy;
    }
    for (RFillStyle* fill = node.cachedFills; fill; fill = fill->next)
        fill->clipGroup = nullptr;
}

IntRect BoundsOf(const REdge& edge)
{
    IntRect bounds;
    bounds.Set(edge.x0, edge.y0, edge.x1, edge.y1);
    if (!edge.straight)
        bounds.AddPoint({ edge.cx, edge.cy });
    return bounds;
}

} // namespace

static void AddSubtreeToClip(SObject& self, RRasterizer& rasterizer, SObject& maskNode, RFillStyle* group,
    DrawTransform& outer, const Scale9Mapping* outerScale9)
{
    self.flags |= SObject::kDrawn;
    if (self.Has3DTransform() || !HasStackSpace())
        return;
    DrawTransform transform;
    transform.Combine(outer, self.matrix, nullptr);
    Scale9Room room;
    const Scale9Mapping* scale9 = self.GetScale9Mapping(transform, room.mapping, outerScale9);

    // A mask may contain what it masks. The rasteriser then has what &self node shows, and
    // that must outlive the areas.
    const bool isShown = self.cachedForm == SObject::EdgeForm::drawing;
    REdge* const shownEdges = isShown ? std::exchange(self.cachedEdges, nullptr) : nullptr;
    RFillStyle* const shownFills = isShown ? std::exchange(self.cachedFills, nullptr) : nullptr;
    const Matrix2D shownMatrix = self.cachedMatrix;
    const ColorTransformData shownColors = self.cachedColors;
    self.BuildRenderEdges(transform, scale9, SObject::EdgeForm::areas);
    CopyAsClip(rasterizer, self, group, maskNode.mask);
    if (shownEdges || shownFills) {
        FreeOutline(self);
        self.cachedEdges = shownEdges;
        self.cachedFills = shownFills;
        self.cachedMatrix = shownMatrix;
        self.cachedColors = shownColors;
        self.cachedForm = SObject::EdgeForm::drawing;
    }
    for (SObject* child = self.firstChild; child; child = child->nextSibling)
        AddSubtreeToClip(*child, rasterizer, maskNode, group, transform, scale9);
}

// Rounded as when it was measured: from the outside in.
void PlaceScriptedMask(SObject& mask, DrawTransform& out)
{
    if (mask.HasPerspective() || !mask.GetParentTransform(out))
        mask.GetConcatenatedMatrix(out);
}

void SObject::BuildMaskClip(RRasterizer& rasterizer, RFillStyle*& clip, DrawTransform* outer)
{
    DrawTransform own;
    if (!outer) {
        PlaceScriptedMask(*this, own);
        if (SObject* masked = props->maskLink) {
            const IntPoint offset = GetSurfaceOffset(*masked);
            own.matrix.tx = WrapSub(own.matrix.tx, offset.x);
            own.matrix.ty = WrapSub(own.matrix.ty, offset.y);
        }
        outer = &own;
    }
    mask.Clear();
    RFillStyle* group = AddClipFill(rasterizer, mask, nullptr);
    AddSubtreeToClip(*this, rasterizer, *this, group, *outer, nullptr);
    rasterizer.AddObject(mask.edges, mask.fills, clip);
    clip = group;
}

// ---- Masks that go on after a part of the picture was painted

void SObject::AddEdgesToClip(RRasterizer& rasterizer)
{
    if (mask.edges && !rasterizer.IsAdded(*mask.edges->fillA))
        rasterizer.AddEdges(mask.edges);
}

void SObject::AddMaskEdgesUpChain(RRasterizer& rasterizer)
{
    for (SObject* node = this; node; node = node->parent) {
        SObject* maskNode = MaskOf(*node);
        const DisplaySurface* picture = node->IsCacheRequested() ? node->PeekDisplaySurface() : nullptr;
        if (maskNode) {
            // Two pictures mask each other by their alpha.
            const auto hasPlainPicture = [](const SObject* n) {
                const DisplaySurface* own = n->IsCacheRequested() ? n->PeekDisplaySurface() : nullptr;
                return own && own->HasOwnPicture() && !(own->current.flags & CacheParams::kOpaqueBackground);
            };
            if (!(picture && hasPlainPicture(node) && hasPlainPicture(maskNode)))
                maskNode->AddEdgesToClip(rasterizer);
        } else if (node->parent) {
            for (SObject* sibling = node->parent->firstChild; sibling && sibling != node;
                 sibling = sibling->nextSibling) {
                if (sibling->props->clipDepth)
                    sibling->AddEdgesToClip(rasterizer);
            }
        }
        if (node != this && picture) {
            if (picture->HasOwnPicture())
                return;
            if (picture->current.flags & CacheParams::kScrollRect)
                node->props->cacheSurface->AddScrollClip(rasterizer);
        }
    }
}

void SObject::PrepareRasterMasks(RRasterizer& rasterizer, bool withMasks)
{
    rasterizer.AttachSurfaceBits();
    if (withMasks)
        AddMaskEdgesUpChain(rasterizer);
}

// ---- Masks as rectangles

void SObject::UnionEdgeBounds(IntRect& inOut) const
{
    for (const REdge* edge = mask.edges; edge; edge = edge->next)
        inOut.UnionWith(BoundsOf(*edge));
}

// Two upright lines of the same height.
bool SObject::GetRectEdgeBounds(IntRect& out) const
{
    const REdge* first = mask.edges;
    const REdge* second = first ? first->next : nullptr;
    if (!second || second->next)
        return false;
    for (const REdge* edge : { first, second }) {
        if (!edge->straight || edge->x0 != edge->x1 || edge->y0 != first->y0 || edge->y1 != first->y1)
            return false;
    }
    out.Set(first->x0, first->y0, second->x0, first->y1);
    return true;
}

bool SObject::GetRectMaskBounds(IntRect* inOut, bool withClipDepthMasks)
{
    const int scale = GetRasterContext()->GetScale();
    const auto narrow = [&](const SObject* maskNode) {
        IntRect rect;
        if (!maskNode->GetRectEdgeBounds(rect))
            return false;
        RectDivideByScale(rect, scale);
        if (inOut)
            inOut->Intersect(*inOut, rect);
        return !inOut || !inOut->IsEmpty();
    };
    for (SObject* node = this; node; node = node->parent) {
        const SObject* maskNode = MaskOf(*node);
        if (maskNode && !narrow(maskNode))
            return false;
        if (!node->parent || !(node->parent->flags & kHasMasks) || node->depth == kScriptDepth)
            continue;
        for (SObject* sibling = node->parent->firstChild; sibling && sibling != node; sibling = sibling->nextSibling) {
            const int clipDepth = sibling->props->clipDepth;
            const bool isMasking = clipDepth && sibling->depth < node->depth && node->depth <= clipDepth;
            if (isMasking && !(withClipDepthMasks && narrow(sibling)))
                return false;
        }
    }
    return true;
}
