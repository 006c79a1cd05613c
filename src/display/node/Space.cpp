// Nodes that lie in space, and who looks at them.

#include "display/node/Space.h"
#include "display/DisplayHooks.h"
#include "display/Painting.h"
#include "display/SObject.h"
#include "display/node/Pictures.h"

#include "display/DisplaySurface.h"
#include "display/Matrix3D.h"
#include "display/Node3DRecord.h"
#include "display/PerspectiveProjection.h"
#include "display/StageCanvas.h"
#include "display/node/Changes.h"
#include "display/node/StackSpace.h"
#include "raster/RRasterizer.h"

namespace {

Node3DRecord* RecordOf(const SObject& node)
{
    const DisplaySurface* surface = node.props->cacheSurface;
    return surface ? surface->record3D : nullptr;
}

Matrix3DData SpatialMatrix(const SObject& node)
{
    if (const Node3DRecord* record = RecordOf(node))
        return record->matrix;
    Matrix3DData matrix;
    matrix.SetFrom2D(node.matrix);
    return matrix;
}

} // namespace

bool SObject::Has3DTransform() const
{
    return RecordOf(*this);
}

SObject* SObject::Find3DAncestor() const
{
    SObject* node = parent;
    while (node && !node->Has3DTransform())
        node = node->parent;
    return node;
}

const SObject* SObject::FindFlatAncestor() const
{
    const SObject* node = parent;
    while (const Node3DRecord* outer = node ? RecordOf(*node) : nullptr)
        node = outer->flatAncestor.IsKnown() ? outer->flatAncestor.Get() : node->parent;
    if (Node3DRecord* record = RecordOf(*this))
        record->flatAncestor.Keep(node);
    return node;
}

bool SObject::HasPerspective() const
{
    return Has3DTransform() || Find3DAncestor();
}

void SObject::Enable3D()
{
    DisplaySurface& surface = EnsureCacheSurface();
    if (surface.record3D)
        return;
    surface.record3D = new Node3DRecord;
    surface.record3D->matrix.SetFrom2D(matrix);
    surface.current.flags |= CacheParams::kFilters | CacheParams::k3D;
    surface.layoutChanged = true;
    SetDirty(kChanged);
}

void SObject::Disable3D()
{
    if (!Has3DTransform())
        return;
    DisplaySurface& surface = *props->cacheSurface;
    delete surface.record3D;
    surface.record3D = nullptr;
    surface.current.flags &= ~uint32_t(CacheParams::k3D);
    if (!surface.filters.first)
        surface.current.flags &= ~uint32_t(CacheParams::kFilters);
    surface.layoutChanged = true;
}

void SObject::Make3D()
{
    Enable3D();
    MatrixIdentity(matrix, GetPlayer());
}

void SObject::Ensure3DChain(SObject* ancestor)
{
    for (SObject* node = this; node && node != ancestor; node = node->parent)
        node->Enable3D();
}

// ---- The eye

void SObject::InvalidatePerspectiveChain(SObject* ancestor)
{
    for (SObject* node = this; node; node = node->parent) {
        if (node->props->cacheSurface)
            node->props->cacheSurface->layoutChanged = true;
        if (node == ancestor)
            break;
    }
    if (ancestor && ancestor->props->perspective)
        ancestor->props->perspective->computed = false;
}

void SObject::CreateDefaultPerspective()
{
    constexpr double kFieldOfView = 55; // degrees

    Matrix2D toDevice;
    GetObjectToDeviceMatrix(toDevice);
    const float scale = displaySurface ? float(displaySurface->pixelScale) : 4;
    SetPerspective(new PerspectiveProjectionData(kFieldOfView, toDevice, scale, GetDisplay()->stageRect));
}

PerspectiveProjectionData* SObject::FindPerspectiveProjection()
{
    Node3DRecord* const record = RecordOf(*this);
    if (record && record->eye.IsKnown())
        return record->eye.Get();
    StageCanvas* display = GetDisplay();
    SObject* node = this;
    while (!node->props->perspective && node != display->stage) {
        node = node->parent;
        if (!node)
            return nullptr;
        if (const Node3DRecord* outer = RecordOf(*node); outer && outer->eye.IsKnown())
            return record ? record->eye.Keep(outer->eye.Get()) : outer->eye.Get();
    }
    if (!node->props->perspective)
        node->CreateDefaultPerspective();
    PerspectiveProjectionData* projection = node->props->perspective;
    const IntRect& stage = display->stageRect;
    Matrix2D toDevice;
    GetObjectToDeviceMatrix(toDevice);
    projection->Compute(stage.Width(), stage.Height(), float(GetAntialiasScale(display, GetPlayer())), toDevice);
    return record ? record->eye.Keep(projection) : projection;
}

// The stage's zoom, and where it begins in sub-pixels.
void SObject::GetObjectToDeviceMatrix(Matrix2D& out)
{
    const StageCanvas* display = GetDisplay();
    const Matrix2D view = display->GetScaledMatrix();
    const double toPixels = 20.0 / GetAntialiasScale(display, GetPlayer());
    MatrixIdentity(out, GetPlayer());
    MatrixSet(out, MatrixGetA(view) * toPixels, MatrixGetB(view) * toPixels, MatrixGetC(view) * toPixels,
        MatrixGetD(view) * toPixels, view.tx, view.ty);
}

void SObject::GetConcatenated3DMatrix(Matrix3DData& out)
{
    StageCanvas* display = GetDisplay();
    out = SpatialMatrix(*this);
    for (SObject* node = parent; node && node != display->stage; node = node->parent) {
        if (const Node3DRecord* record = RecordOf(*node); record && record->toStage.IsKnown()) {
            out.Append(record->toStage.Get());
            break;
        }
        out.Append(SpatialMatrix(*node));
    }
    if (Node3DRecord* record = RecordOf(*this))
        record->toStage.Keep(out);
    const float scale = float(GetAntialiasScale(display, GetPlayer())) / 20;
    out.MakeScale(scale, scale, scale, false);
    if (const PerspectiveProjectionData* eye = FindPerspectiveProjection())
        out.MakeTranslation(-eye->centre.x * eye->scale, -eye->centre.y * eye->scale, eye->focalLength, false);
}

// ---- Bounds in space

void ProjectBounds(SObject& node, IntRect& rect)
{
    const PerspectiveProjectionData* eye = node.FindPerspectiveProjection();
    if (eye && !rect.IsEmpty())
        RecordOf(node)->Project(*eye, rect, rect);
}

void SObject::GetBounds3D(const Matrix3DData* outer, IntRect& inOut, bool withoutStrokes, bool project)
{
    if (!HasStackSpace())
        return;
    const PerspectiveProjectionData* eye = FindPerspectiveProjection();
    Matrix3DData toSpace = RecordOf(*this)->matrix;
    if (outer)
        toSpace.Append(*outer);
    else if (project)
        GetConcatenated3DMatrix(toSpace);

    Matrix2D flat;
    MatrixSetScaleFloat(1, 1, flat);
    IntRect content = kind == kKindTextLine ? GetTextLineBounds() : GetCharacterBounds(!withoutStrokes);
    for (SObject* child = firstChild; child; child = child->nextSibling) {
        if (child->Has3DTransform())
            child->GetBounds3D(&toSpace, inOut, withoutStrokes, project);
        else
            content.UnionWith(child->GetBoundsInSpace(flat, false, withoutStrokes, true));
    }
    if (content.IsEmpty())
        return;
    IntRect placed;
    if (eye && project) {
        Node3DRecord placedRecord;
        placedRecord.concatenated = toSpace;
        placedRecord.Project(*eye, content, placed);
    } else {
        for (int corner = 0; corner < 4; corner++) {
            const IntPoint p = RectGetAnchorPoint(content, corner);
            const Vector4 moved = toSpace.TransformHomogeneous({ float(p.x), float(p.y), 0, 1 });
            placed.AddPoint({ RoundToInt(moved.x), RoundToInt(moved.y) });
        }
    }
    inOut.UnionWith(placed);
}

bool MapIntoPicture3D(SObject& node, Matrix2D& out, IntPoint* point)
{
    const Node3DRecord* record = RecordOf(node);
    if (!record)
        return false;
    DisplaySurface& picture = *node.props->cacheSurface;
    const float scale = float(GetAntialiasScale(node.GetDisplay(), node.GetPlayer()));
    Matrix2D toPicture;
    if (picture.HasOwnPicture())
        toPicture = picture.nodeMatrix;
    else
        MatrixSetScaleFloat(scale / 20, scale / 20, toPicture);
    MatrixConcat(picture.pictureMatrix, toPicture, out);
    if (!point)
        return true;
    if (!record->hitBounds.IsEmpty() && !record->hitBounds.ContainsPoint(*point))
        return false;
    const FloatPoint local = UnprojectPoint(node, { float(point->x) / scale, float(point->y) / scale });
    *point = MatrixTransformPoint(toPicture, { RoundToInt(local.x * 20), RoundToInt(local.y * 20) });
    return true;
}

// ---- Pictures in space. The node is drawn flat, and its picture seen from the eye.

namespace {

// What the picture shows, in twips of the node's plane.
IntRect PlaneRect(const DisplaySurface& picture, const IntRect& pixels)
{
    const auto twips = [&](int32_t pixel, int32_t origin) {
        return int32_t((int64_t(pixel) * picture.pixelScale + origin) * 20 / picture.pixelScale);
    };
    return { twips(pixels.xmin, picture.originX), twips(pixels.xmax, picture.originX),
        twips(pixels.ymin, picture.originY), twips(pixels.ymax, picture.originY) };
}

} // namespace

IntRect MeasureInSpace(SObject& node)
{
    IntRect shown = node.GetBounds(true, false);
    if (shown.IsEmpty())
        return shown;
    const IntPoint offset = GetSurfaceOffset(node);
    shown.Offset(-offset.x, -offset.y);
    shown.Inflate(2 * GetAntialiasScale(node.GetDisplay(), node.GetPlayer())); // its picture has whole pixels
    return node.props->cacheSurface->GetFilteredRect(shown);
}

bool UpdateSpatialPicture(SObject& node, DisplaySurface& picture, uint32_t inherited)
{
    // What lies between two nodes in space lies in space, too.
    if (SObject* outer = node.Find3DAncestor(); outer && outer != node.parent)
        node.parent->Ensure3DChain(outer);

    const float scale = float(GetAntialiasScale(node.GetDisplay(), node.GetPlayer())) / 20;
    Matrix2D flat;
    MatrixSetScaleFloat(scale, scale, flat);
    const IntRect content = MeasureShown(node, flat, false);
    if (content.IsEmpty() || !picture.Place(flat, content))
        picture.width = picture.height = 0; // the children may still be seen

    // They look different whenever &node one moves.
    for (SObject* child = node.firstChild; child; child = child->nextSibling) {
        if (child->Has3DTransform())
            child->flags |= SObject::kMoved;
    }
    node.GetConcatenated3DMatrix(picture.record3D->concatenated);
    IntRect& seen = picture.record3D->screenRect;
    seen.SetEmpty();
    const PerspectiveProjectionData* eye = node.FindPerspectiveProjection();
    if (eye && picture.width > 0)
        picture.record3D->Project(*eye, PlaneRect(picture, picture.filteredRect), seen);
    const IntPoint offset = GetSurfaceOffset(node);
    if (!seen.IsEmpty())
        seen.Offset(-offset.x, -offset.y);
    UpdatePlacedPicture(node, picture, inherited);
    node.displaySurface->dependsOnPlace = true;
    return true;
}

void DrawSpatialPicture(SObject& node, RRasterizer& rasterizer, DrawTransform& transform, RFillStyle* clip)
{
    DisplaySurface& picture = *node.props->cacheSurface;
    Node3DRecord& record = *picture.record3D;
    SObject* const maskNode = MaskOf(node);
    if (maskNode && !maskNode->Has3DTransform())
        maskNode->BuildMaskClip(rasterizer, clip, nullptr);
    const PerspectiveProjectionData* eye = node.FindPerspectiveProjection();
    if (eye && picture.width > 0 && rasterizer.ClipIntersects(node.bounds)
        && DrawPicture(node, transform.colorTransform)) {
        const IntRect part = picture.GetShownPart();
        record.SetPicture(picture.GetShownPixels(), part.Width(), part.Height());
        if (record.ProjectPicture(*eye, PlaneRect(picture, part))) {
            const IntPoint offset = GetSurfaceOffset(node);
            record.Translate(float(-offset.x), float(-offset.y));
            const ColorTransformData tint = picture.filters.first ? transform.colorTransform : ColorTransformData();
            record.AddToRasterizer(rasterizer, clip, &transform.layers, tint);
        }
    }
    for (SObject* child = node.firstChild; child && HasStackSpace(); child = child->nextSibling) {
        if (child->Has3DTransform())
            child->RenderChild({ rasterizer, transform, clip });
    }
}
