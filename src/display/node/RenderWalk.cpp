// How a frame is drawn: from the root down, each node's own content first and then its
// children in ascending depth. Nodes hand their outlines to the rasteriser, which paints
// them once all are there.

#include "display/node/RenderWalk.h"
#include "display/EditTextHooks.h"
#include "display/SObject.h"
#include "display/node/Changes.h"
#include "display/node/Masks.h"
#include "display/node/Pictures.h"
#include "display/node/RenderEdges.h"
#include "display/node/Space.h"

#include "display/DisplayHooks.h"
#include "display/DisplaySurface.h"
#include "display/DrawCommandBuffer.h"
#include "display/FieldFlag.h"
#include "display/Painting.h"
#include "display/Scale9Mapping.h"
#include "display/StageCanvas.h"
#include "display/node/StackSpace.h"
#include "raster/BitmapSurface.h"
#include "raster/GpuTarget.h"
#include "raster/REdge.h"
#include "raster/RFillStyle.h"
#include "raster/RRasterizer.h"
#include "raster/pixels/BlendSpans.h"
#include "runtime/PaintBreak.h"

#include <algorithm>

static void DrawContent(SObject& node, const Painting& painting);
static bool DrawRectsFast(SObject& node, GpuTarget& target, const Painting& painting);

namespace {

bool IsTransparent(const ColorTransformData& colors)
{
    return colors.flags && colors.aMul == 0 && colors.aAdd == 0;
}

GpuTarget* GpuTargetOf(const RRasterizer& rasterizer)
{
    return rasterizer.HasTarget() ? rasterizer.GetTarget()->GetGpuTarget() : nullptr;
}

// Blend modes that the graphics card doesn't know are drawn in software: the target's
// pixels are taken for as long as this lives.
class SoftwareBlend {
public:
    SoftwareBlend(SObject& node, RRasterizer& rasterizer, DrawTransform& transform, bool hasClip)
        : m_node(node)
        , m_rasterizer(rasterizer)
        , m_target(node.props->blendMode > kBlendNormal ? GpuTargetOf(rasterizer) : nullptr)
        , m_staysOnCard(node.props->propFlags & SObjectProps::kGpuComposable)
    {
        if (!m_target)
            return;
        if (!hasClip)
            node.PrepareRasterMasks(rasterizer, true);
        if (m_staysOnCard) {
            m_target->SaveTransform(transform);
            return;
        }
        node.GetPlayer()->PrintMessage("[GPU-BLEND]Blend disable 3D rendering on %p\n", static_cast<void*>(m_target));
        rasterizer.LockTarget();
        if (transform.layers.GetCount() == 0)
            return;
        const BlendLevel group = transform.layers.Innermost();
        transform.layers.FreeAllLevels();
        if (group.type == kBlendLayer)
            transform.layers.Push(kBlendLayer, group.hasTransform ? &group.transform : nullptr);
        else if (group.hasTransform)
            transform.colorTransform = group.transform;
    }
    ~SoftwareBlend()
    {
        if (!m_target)
            return;
        if (m_staysOnCard) {
            m_node.PrepareRasterMasks(m_rasterizer, true);
            m_target->RestoreTransform();
            return;
        }
        m_node.GetPlayer()->PrintMessage(
            "[GPU-BLEND]Blend re-enable 3D rendering on %p\n", static_cast<void*>(m_target));
        m_rasterizer.EndGpuLayer();
    }
    SoftwareBlend(const SoftwareBlend&) = delete;
    SoftwareBlend& operator=(const SoftwareBlend&) = delete;

private:
    SObject& m_node;
    RRasterizer& m_rasterizer;
    GpuTarget* m_target;
    bool m_staysOnCard;
};

} // namespace

void SObject::RenderChild(const Painting& outer)
{
    if (parent)
        ShowOn(*this, FindShownOn(*this));
    if (props->drawCommands)
        props->drawCommands->ReleaseEmptyStorage();
    if (!(flags & kVisible) || (flags & kIsMask) || GetPlayer()->abortStatus || PaintBreak::IsDue())
        return;

    DrawTransform transform;
    transform.Combine(outer.transform, matrix, &props->colorTransform);
    transform.layers.CopyFrom(outer.transform.layers);
    Painting own = { outer.rasterizer, transform, outer.clip, outer.text };
    const uint8_t mode = props->blendMode;
    const bool isGroup = mode > kBlendNormal || transform.layers.GetCount() > 0;
    ShaderProgram* shader = mode == kBlendShader ? props->blendShader : nullptr;

    SObject* const maskNode = props->maskLink;
    if (maskNode && (!maskNode->parent || FindShownOn(*maskNode) != displaySurface))
        displaySurface->dependsOnPlace = true;
    if (IsCacheRequested()) {
        if (isGroup)
            transform.layers.Push(mode, nullptr, shader);
        if (DrawCached(own.rasterizer, outer.transform, transform, own.clip)) {
            flags |= kDrawn;
            return;
        }
        transform.layers.CopyFrom(outer.transform.layers);
    }
    if (maskNode)
        AddMaskClip(*maskNode, SpaceAround(*this), own.rasterizer, own.clip);
    if (isGroup) {
        // A group is composed first and coloured as a whole.
        const bool colorsGroup = mode > kBlendNormal && firstChild && transform.colorTransform.flags;
        transform.layers.Push(mode, colorsGroup ? &transform.colorTransform : nullptr, shader);
        if (colorsGroup)
            transform.colorTransform.SetIdentity();
    }
    DrawUncached(own.rasterizer, transform, own.clip);
    Scale9Room room;
    own.scale9 = GetScale9Mapping(transform, room.mapping, outer.scale9); // what scrolls does so in the grid
    const SoftwareBlend blend(*this, own.rasterizer, transform, own.clip);
    Render(own);
}

void SObject::Render(const Painting& painting)
{
    // A group needs its number even when the node adds nothing that would bring one.
    LayerList& layers = painting.transform.layers;
    if (layers.GetCount() > 0)
        painting.rasterizer.AssignLayerId(&layers);
    if (painting.rasterizer.ClipIntersects(bounds)) {
        DrawContent(*this, painting);
        flags |= kDrawn;
    } else if (kind == kKindScriptBitmap && !GpuTargetOf(painting.rasterizer)) {
        DrawBitmapFast(*this, painting.rasterizer, painting.transform, painting.clip);
    }
    RenderChildren(*this, painting, false);
}

void RenderChildren(SObject& node, const Painting& painting, bool standingOut)
{
    if (!HasStackSpace())
        return;
    DisplayHooks* player = node.GetPlayer();
    SObject* child = node.firstChild;
    while (child && StandsOut(node, *child) != standingOut) // there may be none, and masks for nothing
        child = child->nextSibling;
    for (child = child ? static_cast<SObject*>(node.firstChild) : nullptr; child && !player->abortStatus;) {
        if (child->props->clipDepth) {
            child = child->RenderClipLayer(painting, standingOut);
            continue;
        }
        if (StandsOut(node, *child) == standingOut)
            child->RenderChild(painting);
        child = child->nextSibling;
    }
}

static void DrawContent(SObject& node, const Painting& painting)
{
    auto& [rasterizer, transform, clip, text, scale9] = painting;
    if (node.kind == kKindEditText) {
        node.AddContent(painting);
        return;
    }
    if (node.kind == kKindStaticText && text && !clip && node.GetDisplay()->deviceTextOption
        && node.RenderDeviceText(rasterizer, transform, text))
        return;
    if (IsTransparent(transform.colorTransform))
        return;
    if (node.kind == kKindScriptBitmap && DrawBitmapFast(node, rasterizer, transform, clip))
        return;
    const ShapeList* const near
        = BuildNearEdges(node, transform, scale9, SObject::EdgeForm::drawing, rasterizer.GetSubPixelClip());
    if (!near)
        node.BuildRenderEdges(transform, scale9, SObject::EdgeForm::drawing);
    if (node.GetPlayer()->abortStatus || PaintBreak::IsDue())
        return;
    LayerList* const layers = transform.layers.GetCount() ? &transform.layers : nullptr;
    if (near) {
        if (near->edges)
            rasterizer.AddObject(near->edges, near->fills, clip, layers);
        return;
    }
    if (GpuTarget* target = GpuTargetOf(rasterizer)) {
        if (DrawRectsFast(node, *target, painting))
            return;
    }
    if (node.cachedEdges)
        rasterizer.AddObject(node.cachedEdges, node.cachedFills, clip, layers);
}

void SObject::AddContent(const Painting& painting)
{
    RRasterizer& rasterizer = painting.rasterizer;
    DrawTransform& transform = painting.transform;
    RFillStyle* clip = painting.clip;
    const bool drawsItself = props->editText && !(props->editText->GetFlags() & FieldFlag::kUseOutlines);
    if (drawsItself && GetDisplay()->hasDeviceText && RenderEditText(rasterizer, transform, painting.text, clip))
        return;
    BuildRenderEdges(transform, nullptr, SObject::EdgeForm::drawing);
    LayerList* layers = transform.layers.GetCount() ? &transform.layers : nullptr;
    if (EditTextHooks* const field = props->editText) {
        if (const ShapeList* const boxes = field->GetBoxShapes(); boxes && !boxes->IsEmpty())
            rasterizer.AddObject(boxes->edges, boxes->fills, clip, layers);
        if (const ShapeList* const frame = field->GetClipShape(); frame && frame->fills) {
            rasterizer.AddObject(frame->edges, frame->fills, clip);
            clip = frame->fills;
        }
    }
    if (cachedEdges)
        rasterizer.AddObject(cachedEdges, cachedFills, clip, layers);
}

// ---- Timeline masks

SObject* SObject::RenderClipLayer(const Painting& outer, bool standingOut)
{
    if (!HasStackSpace())
        return nullptr;
    int32_t last = props->clipDepth;
    const bool isSeen = firstChild || standingOut || Has3DTransform() || outer.rasterizer.ClipIntersects(bounds);
    RFillStyle* maskClip = outer.clip;
    if (isSeen && standingOut)
        AddMaskClip(*this, SpaceAround(*parent), outer.rasterizer, maskClip);
    else if (isSeen)
        AddMaskClipBeside(*this, outer.transform, outer.rasterizer, maskClip);
    const Painting masked = outer.Under(maskClip);

    // What scripts put among the masked siblings stands outside the timeline's order.
    SObject* node = nextSibling;
    while (node && (node->depth == kScriptDepth || node->depth <= last)) {
        const bool isMasked = node->depth != kScriptDepth;
        if (isMasked && !isSeen) {
            last = std::max(last, int32_t(node->props->clipDepth));
            node = node->nextSibling;
        } else if (node->props->clipDepth) {
            node = node->RenderClipLayer(isMasked ? masked : outer, standingOut);
        } else {
            if (StandsOut(*parent, *node) == standingOut) {
                node->RenderChild(isMasked ? masked : outer);
                if (isSeen)
                    AddEdgesToClip(outer.rasterizer); // a child that was copied had all before it painted
            }
            node = node->nextSibling;
        }
    }
    return node;
}

// ---- Targets on the graphics card

static bool DrawRectsFast(SObject& node, GpuTarget& target, const Painting& painting)
{
    RRasterizer& rasterizer = painting.rasterizer;
    constexpr int kMaxRects = 16;
    struct {
        IntRect rect;
        const RFillStyle* fill;
    } found[kMaxRects];
    int count = 0;

    IntRect limits = rasterizer.GetClip();
    if (painting.clip && !node.GetRectMaskBounds(&limits, true))
        return false;
    const int unit = rasterizer.GetScale();
    const auto pixel = [unit](int32_t v) { return int32_t((int64_t(v) + unit / 2) / unit); };
    for (const REdge* edge = node.cachedEdges; edge; edge = edge->next->next) {
        const REdge* other = edge->next;
        const auto isUpright
            = [](const REdge* e) { return e->straight && e->x0 == e->x1 && e->y0 != e->y1 && !e->fillB; };
        if (count == kMaxRects || !other || !isUpright(edge) || !isUpright(other) || edge->fillA != other->fillA
            || edge->x0 == other->x0 || edge->y0 != other->y0 || edge->y1 != other->y1
            || edge->fillA->GetKind() != kFillSolid)
            return false;
        for (int i = 0; i < count; i++) {
            if (found[i].fill == edge->fillA)
                return false;
        }
        found[count].rect.Set(pixel(edge->x0), pixel(edge->y0), pixel(other->x0), pixel(edge->y1));
        found[count++].fill = edge->fillA;
    }
    for (int i = count - 1; i >= 0; i--) { // the last edges were made first
        IntRect rect;
        rect.Intersect(found[i].rect, limits);
        const WidePixel& color = found[i].fill->color;
        const uint32_t argb
            = uint32_t(color.alpha) << 24 | uint32_t(color.red) << 16 | uint32_t(color.green) << 8 | color.blue;
        if (rect.IsEmpty())
            continue;
        node.PrepareRasterMasks(rasterizer, true); // what lies below comes first
        if (!target.FillTransformedRect(rect, argb, painting.transform))
            return false;
    }
    return count > 0;
}

bool SObject::MarkGpuComposable(const ColorTransformData& outerColors, bool outerRegistered)
{
    SetPropFlags(SObjectProps::kGpuComposable, true);
    if (!(flags & kVisible))
        return true;
    GpuTarget* target = GpuTargetOf(*GetRasterContext());
    const uint8_t mode = props->blendMode;
    const bool hasMask = props->maskLink && !(flags & kIsMask);
    bool composable = target && HasStackSpace() && !props->clipDepth && !(hasMask && !Has3DTransform())
        && !NeedsPictureBelow(BlendMode(mode))
        && !(mode > kBlendNormal && Has3DTransform() && !target->BlendsPerspective());

    const ColorTransformData colors = ColorTransformData::ConcatChecked(outerColors, props->colorTransform);
    const bool isGroup = mode > kBlendNormal || outerRegistered;
    if (composable) {
        for (SObject* child = firstChild; child; child = child->nextSibling)
            composable &= child->MarkGpuComposable(isGroup ? ColorTransformData() : colors, isGroup);
    }
    composable = composable && target->RegisterNode(this, mode, isGroup ? props->colorTransform : colors);
    if (!composable)
        SetPropFlags(SObjectProps::kGpuComposable, false);
    return composable;
}
