// Drawing a part of the display tree into a bitmap: the nodes are drawn as on a stage of
// their own, and are afterwards as they were.

#include "display/SObject.h"

#include "display/DisplayHooks.h"
#include "display/DisplaySurface.h"
#include "display/Painting.h"
#include "display/PerspectiveProjection.h"
#include "display/StageCanvas.h"
#include "display/node/Changes.h"
#include "display/node/MeasureScope.h"
#include "display/node/SubtreeWalk.h"
#include "memory/Locks.h"
#include "raster/BitmapSurface.h"
#include "raster/RRasterizer.h"

#include <utility>

// ---- What drawing changes in each node

// Of one node of the subtree, in the order of the walk.
struct DrawStateRecord {
    uint32_t flags;
    IntRect bounds;
    IntRect subtreeBounds;
    DisplaySurface* shownOn; // one reference
    // Where its picture lies, if it has one.
    IntPoint pictureOrigin;
    Matrix2D pictureMatrix;
};

static void SaveDrawState(SObject& self, DrawStateRecord* records)
{
    for (SObject* node = &self; node; node = NextInSubtree(node, &self)) {
        *records = { node->flags, node->bounds, node->subtreeBounds, node->displaySurface, {}, {} };
        if (records->shownOn)
            records->shownOn->AddRef();
        if (const DisplaySurface* picture = node->props->cacheSurface) {
            records->pictureOrigin = { picture->originX, picture->originY };
            records->pictureMatrix = picture->pictureMatrix;
        }
        records++;
        node->flags &= ~uint32_t(SObject::kDrawn); // what is on the screen stays there
    }
}

static void RestoreDrawState(SObject& self, const DrawStateRecord* records)
{
    for (SObject* node = &self; node; node = NextInSubtree(node, &self), records++) {
        node->flags = records->flags;
        node->bounds = records->bounds;
        node->subtreeBounds = records->subtreeBounds;
        ShowOn(*node, records->shownOn);
        if (records->shownOn)
            records->shownOn->Release();
        if (DisplaySurface* picture = node->props->cacheSurface) {
            picture->originX = records->pictureOrigin.x;
            picture->originY = records->pictureOrigin.y;
            picture->pictureMatrix = records->pictureMatrix;
            picture->layoutChanged = true;
        }
    }
    self.SetDirty(SObject::kChanged);
}

namespace {

// Puts another value there for as long as this lives.
template <class T> class Instead {
public:
    template <class Value>
    Instead(T& place, Value&& value)
        : m_place(place)
        , m_old(place)
    {
        place = std::forward<Value>(value);
    }
    ~Instead() { m_place = m_old; }
    Instead(const Instead&) = delete;
    Instead& operator=(const Instead&) = delete;

private:
    T& m_place;
    const T m_old;
};

// How a node is placed doesn't count: it stands at the top of a tree of its own, without
// matrix, colours, blend mode, and without a mask that isn't part of it.
class Unplaced {
public:
    explicit Unplaced(SObject& node)
        : m_node(node)
        , m_parent(node.parent)
        , m_matrix(node.matrix)
        , m_flags(node.flags)
    {
        node.parent = nullptr;
        MatrixIdentity(node.matrix, node.GetPlayer());
        node.flags = (node.flags | SObject::kVisible) & ~uint32_t(SObject::kIsMask);
        SObjectProps& props = *node.props;
        if (props.isShared)
            return;
        m_colors = std::exchange(props.colorTransform, ColorTransformData());
        m_blendMode = std::exchange(props.blendMode, uint8_t(kBlendNormal));
        m_clipDepth = std::exchange(props.clipDepth, uint16_t(0));
        m_mask = props.maskLink;
        if (m_mask && ((m_flags & SObject::kIsMask) || !m_mask->HasAncestor(&node)))
            props.maskLink = nullptr;
    }
    ~Unplaced()
    {
        constexpr uint32_t kPlacement = SObject::kVisible | SObject::kIsMask;
        m_node.parent = m_parent;
        m_node.matrix = m_matrix;
        m_node.flags = (m_node.flags & ~kPlacement) | (m_flags & kPlacement);
        SObjectProps& props = *m_node.props;
        if (props.isShared)
            return;
        props.colorTransform = m_colors;
        props.blendMode = m_blendMode;
        props.clipDepth = m_clipDepth;
        props.maskLink = m_mask;
    }
    Unplaced(const Unplaced&) = delete;
    Unplaced& operator=(const Unplaced&) = delete;

private:
    SObject& m_node;
    SObject* const m_parent;
    const Matrix2D m_matrix;
    const uint32_t m_flags;
    ColorTransformData m_colors;
    uint8_t m_blendMode = kBlendNormal;
    uint16_t m_clipDepth = 0;
    SObject* m_mask = nullptr;
};

// Nodes in space need somebody who looks at them.
class DefaultEye {
public:
    DefaultEye(SObject& node, const IntRect& clip, int scale)
        : m_node(node)
        , m_isNeeded(!node.props->perspective && HasSpace(node))
    {
        if (!m_isNeeded)
            return;
        constexpr double kFieldOfView = 55; // degrees
        Matrix2D identity;
        MatrixIdentity(identity, node.GetPlayer());
        node.SetPerspective(new PerspectiveProjectionData(
            kFieldOfView, identity, float(scale), { 0, clip.Width() * 20, 0, clip.Height() * 20 }));
    }
    ~DefaultEye()
    {
        if (m_isNeeded)
            m_node.SetPerspective(nullptr);
    }
    DefaultEye(const DefaultEye&) = delete;
    DefaultEye& operator=(const DefaultEye&) = delete;

private:
    static bool HasSpace(SObject& root)
    {
        for (SObject* node = &root; node; node = NextInSubtree(node, &root)) {
            if (node->Has3DTransform())
                return true;
        }
        return false;
    }

    SObject& m_node;
    const bool m_isNeeded;
};

Matrix2D Scaled(Matrix2D matrix, double factor)
{
    Matrix2D scale, out;
    MatrixSetScaleFloat(float(factor), float(factor), scale);
    MatrixConcat(matrix, scale, out);
    return out;
}

} // namespace

// Draws the node, which has been taken out of its place; the matrix leads to sub-pixels.
static void DrawUnplaced(SObject& node, BitmapSurface* surface, const DrawTransform& transform,
    const Matrix2D& toDevice, const IntRect& clip)
{
    DisplayHooks* player = node.GetPlayer();
    StageCanvas* display = node.GetDisplay();
    DisplaySurface* root = display->mainSurface;
    const int scale = GetAntialiasScale(display, player);
    RRasterizer rasterizer(player);
    rasterizer.SetQualityFlags(display->rasterizer->GetQualityFlags());
    rasterizer.Attach(surface, &clip, scale);
    rasterizer.ResetPaint();
    rasterizer.SetKeepTarget(true);
    rasterizer.SetTargetIsLayer(surface->GetFormat() == kSurfaceArgb32);

    const Instead<RRasterizer*> drawsHere(display->rasterizer, &rasterizer);
    const Instead<Matrix2D> camera(display->viewMatrix, Scaled(transform.matrix, 1 / 20.0));
    const Instead<bool> marksDisplay(display->drawingIntoBitmap, true);
    const Instead<bool> marksRoot(root->drawingIntoBitmap, true);
    const Instead<int> rootFormat(root->surfaceFormat, surface->GetFormat());
    const Instead<DisplaySurface*> shownOn(node.displaySurface, root);
    const Instead<SObject*> drawsAll(display->restrictingRoot, nullptr);
    const DefaultEye eye(node, clip, scale);

    DrawTransform outer;
    outer.matrix = toDevice;
    outer.colorTransform = transform.colorTransform;
    outer.layers.CopyFrom(transform.layers);
    const MeasureScope measures;
    node.UpdateSubtree(outer.matrix, SObject::kChanged);
    TextRenderTarget* text
        = display->deviceTextOption ? player->deviceText->NewGdiTextContext(surface, &clip) : nullptr;
    node.RenderChild({ rasterizer, outer, nullptr, text });
    if (text)
        player->deviceText->ReleaseTextContext(text);
    rasterizer.PaintBits();
    rasterizer.ResetPaint();
    node.InvalidateCachedRenderingDeep(false); // its fills are of this rasteriser
}

IntRect SObject::DrawIntoSurface(BitmapSurface* surface, const DrawTransform& transform, const IntRect& clip)
{
    DisplayHooks* player = GetPlayer();
    const int scale = GetAntialiasScale(GetDisplay(), player);
    const LockGuard guard(player->frameLock);
    size_t nodeCount = 0;
    for (SObject* node = this; node; node = NextInSubtree(node, this))
        nodeCount++;
    auto* states = static_cast<DrawStateRecord*>(FixedNewArray(nodeCount, sizeof(DrawStateRecord), 0));
    SaveDrawState(*this, states);
    IntRect changed;
    {
        const Unplaced unplaced(*this);
        Matrix2D identity;
        MatrixIdentity(identity, player);
        const IntRect content = GetBoundsInSpace(identity, true, false);
        if (!content.IsEmpty()) {
            const Matrix2D toDevice = Scaled(transform.matrix, scale / 20.0);
            DrawUnplaced(*this, surface, transform, toDevice, clip);
            changed = MatrixTransformRect(toDevice, content);
            if (IsCacheApplied() && props->cacheSurface->HasOwnPicture())
                changed.UnionWith(bounds); // with its filters
        }
    }
    RestoreDrawState(*this, states);
    FixedFree(states);
    if (changed.IsEmpty())
        return changed;
    RectDivideByScale(changed, scale);
    changed.Inflate(1); // and one that it only touches
    IntRect limits, visible;
    limits.Intersect(clip, { 0, surface->GetWidth(), 0, surface->GetHeight() });
    if (!limits.IsEmpty())
        visible.Intersect(changed, limits);
    return visible;
}
