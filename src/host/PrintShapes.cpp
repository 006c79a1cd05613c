#include "host/PrintShapes.h"

#include "display/DisplaySurface.h"
#include "display/EditTextHooks.h"
#include "display/LeftOut.h"
#include "display/PerspectiveProjection.h"
#include "display/SObject.h"
#include "display/TextHooks.h"
#include "display/node/Changes.h"
#include "display/node/Pictures.h"
#include "display/node/Space.h"
#include "display/node/StackSpace.h"
#include "display/node/SubtreeWalk.h"
#include "host/GdiBitmapSurface.h"
#include "host/PrintWords.h"
#include "host/StageHost.h"
#include "memory/Instead.h"
#include "memory/Locks.h"
#include "memory/OwnedPtr.h"
#include "memory/PlainArray.h"
#include "memory/TracedPointer.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "raster/REdge.h"
#include "raster/RFillStyle.h"
#include "raster/ShapeList.h"
#include "raster/SurfaceHooks.h"
#include "runtime/PaintBreak.h"

#include "PrintKit.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>
#include <vector>

static constexpr double kUnits = 20;        // of an outline, to a point; a page of them fits into 16 bits
static constexpr double kDots = 200 / 72.0; // of a picture, to a point; more can't be seen, and takes long

uint32_t GroundOfPage(const SObject& clip)
{
    constexpr uint32_t kWhite = 0xffffff;
    return clip.kind == kKindRootMovie ? DisplayContext::Of(&clip)->backgroundColor : kWhite;
}

namespace {

bool IsPlain(const SObject& node)
{
    constexpr int kPlainKinds[]
        = { kKindShape, kKindMorphShape, kKindStaticText, kKindTextLine, kKindSprite, kKindRootMovie, kKindButton };
    if (std::ranges::find(kPlainKinds, node.kind) == std::end(kPlainKinds))
        return false;
    const SObjectProps& props = *node.props;
    return props.blendMode <= kBlendNormal && props.scale9Grid.IsEmpty() && !node.IsCacheRequested()
        && !node.Has3DTransform();
}

uint32_t ColorOf(const RFillStyle& fill)
{
    const WidePixel& color = fill.color;
    if (color.alpha == 0)
        return 0;
    const auto straight
        = [&](uint16_t channel) { return std::min<uint32_t>(uint32_t(channel) * 255 / color.alpha, 255); };
    return uint32_t(color.alpha) << 24 | straight(color.red) << 16 | straight(color.green) << 8 | straight(color.blue);
}

// The rasteriser's edges fall to one side of an area or the other.
bool Bounds(const REdge& edge, const RFillStyle* fill)
{
    return edge.kind == REdgeKind::kTwoFills ? (edge.fillA == fill) != (edge.fillB == fill) : edge.fillA == fill;
}

bool AreAreas(const RFillStyle* fills)
{
    while (fills && fills->GetKind() == kFillSolid)
        fills = fills->next;
    return !fills;
}

void AddEdges(std::vector<PrintedEdge>& edges, bool& isWinding, const REdge* allEdges, const RFillStyle* fill)
{
    for (const REdge* edge = allEdges; edge; edge = edge->next) {
        if (!Bounds(*edge, fill))
            continue;
        isWinding |= edge->kind == REdgeKind::kWinding;
        edges.push_back({ edge->x0 / kUnits, edge->y0 / kUnits, edge->cx / kUnits, edge->cy / kUnits, edge->x1 / kUnits,
            edge->y1 / kUnits, edge->straight, edge->direction < 0 });
    }
}

// Those of a plain colour; the higher ones lie on top.
void PrintAreas(PrintedPages* pages, const REdge* allEdges, const RFillStyle* allFills)
{
    std::vector<const RFillStyle*> fills;
    for (const RFillStyle* fill = allFills; fill; fill = fill->next) {
        if (fill->GetKind() == kFillSolid)
            fills.push_back(fill);
    }
    std::ranges::stable_sort(fills, {}, &RFillStyle::index);
    for (const RFillStyle* const fill : fills) {
        std::vector<PrintedEdge> edges;
        bool isWinding = false;
        AddEdges(edges, isWinding, allEdges, fill);
        PrintArea(pages, edges, ColorOf(*fill), isWinding);
    }
}

// How far shadows, glows and blurs may reach beyond the bounds, in pixels of the stage.
int FilterReach(const SObject& node)
{
    if (!HasStackSpace())
        return 0;
    int inside = 0;
    for (const SObject* child = node.firstChild; child; child = child->nextSibling)
        inside = std::max(inside, FilterReach(*child));
    const DisplaySurface* const surface = node.PeekDisplaySurface();
    if (!surface || !surface->filters.first)
        return inside;
    constexpr int kSide = 100, kMostReach = 4096;
    const IntRect reached = surface->filters.GetFilterRect({ 0, kSide, 0, kSide }, {});
    const int own = std::max({ -reached.xmin, -reached.ymin, reached.xmax - kSide, reached.ymax - kSide, 0 });
    return std::min(inside + own, kMostReach);
}

// Of the paper, in points.
struct Place {
    double left, top, width, height;
};

struct Picture {
    PlainArray<uint32_t> pixels; // 0xAARRGGBB, premultiplied
    int columns = 0, rows = 0;
};

// The transform leads to the units of outlines.
bool Draw(SObject& node, const DrawTransform& transform, const Place& place, uint32_t ground, Picture& picture)
{
    const int columns = std::max(RoundToInt(place.width * kDots), 1);
    const int rows = std::max(RoundToInt(place.height * kDots), 1);
    auto& host = static_cast<StageHost&>(*node.GetDisplay()->stageHost);
    const OwnedPtr<BitmapSurface> surface(host.CreateSurface(columns, rows, kSurfaceArgb32, GdiBitmapSurface::kForGdi));
    if (!surface || !surface->Lock())
        return false;
    SurfaceFillRect(surface.Get(), { 0, columns, 0, rows }, ground);
    DrawTransform enlarged;
    constexpr float kScale = float(kDots * 20 / kUnits); // to twips of the picture
    Matrix2D matrix = transform.matrix, toDots;
    matrix.tx -= RoundToInt(place.left * kUnits);
    matrix.ty -= RoundToInt(place.top * kUnits);
    MatrixSetScaleFloat(kScale, kScale, toDots);
    MatrixConcat(matrix, toDots, enlarged.matrix);
    enlarged.colorTransform = transform.colorTransform;
    StageCanvas& display = *node.GetDisplay();
    const Instead<double> lines(display.screenPixel, display.screenPixel * kDots / kUnits * display.pixelScale);
    node.DrawIntoSurface(surface.Get(), enlarged, { 0, columns, 0, rows });

    const uint8_t* row = surface->GetLockedBits();
    for (int y = 0; y < rows; y++, row += surface->GetRowBytes())
        memcpy(picture.pixels.Insert(picture.pixels.Count(), columns), row, size_t(columns) * 4);
    surface->Unlock();
    picture.columns = columns;
    picture.rows = rows;
    return true;
}

// The stage keeps its ground where content erases what lies below it. Both are premultiplied.
uint32_t OverGround(uint32_t pixel, uint32_t ground)
{
    const uint32_t missing = 255 - (pixel >> 24);
    uint32_t mixed = 0;
    for (int shift = 0; missing && shift < 32; shift += 8)
        mixed |= std::min((pixel >> shift & 255) + ((ground >> shift & 255) * missing + 127) / 255, 255u) << shift;
    return missing ? mixed : pixel;
}

bool LooksAlike(uint32_t one, uint32_t other)
{
    constexpr int kRounding = 2;
    for (int shift = 0; shift < 24; shift += 8) {
        if (std::abs(int(one >> shift & 255) - int(other >> shift & 255)) > kRounding)
            return false;
    }
    return true;
}

// Programs that show documents mix neighbouring pixels before they look at their alpha. So those that aren't to be
// seen have about the colour of what lies below, and hardly any alpha.
uint32_t Unseen(uint32_t below)
{
    return 0x01000000 | (below >> 7 & 0x00010101);
}

// What is seen in a part of the page once a node lies there, wherever that is something else than before.
bool DrawPart(SObject& clip, const DrawTransform& transform, SObject& node, const Place& place, Picture& picture)
{
    constexpr uint32_t kOpaque = 0xff000000;
    const uint32_t ground = GroundOfPage(clip) | kOpaque;
    LeftOut above;
    for (SObject* each = &node; each != &clip; each = each->parent)
        above.AddSiblings(each->nextSibling);
    if (!Draw(clip, transform, place, ground, picture))
        return false;
    above.Add(node);
    Picture before;
    if (!Draw(clip, transform, place, ground, before))
        return false;
    for (int i = 0; i < picture.pixels.Count(); i++) {
        const uint32_t below = OverGround(before.pixels[i], ground), seen = OverGround(picture.pixels[i], below);
        picture.pixels[i] = LooksAlike(seen, below) ? Unseen(below) : seen | kOpaque;
    }
    return true;
}

// A clip that is drawn away from its stage is seen from where the stage's eye is.
class EyeOfStage : AbortableLock {
public:
    explicit EyeOfStage(SObject& clip)
        : m_clip(clip)
    {
        Lock();
        const PerspectiveProjectionData* const eye = clip.FindPerspectiveProjection(); // none off the stage
        Matrix2D toStage, back;
        clip.GetMatrixToStage(toStage);
        if (!eye || !MatrixInvert(toStage, back, clip.GetPlayer()))
            return;
        const IntPoint centre
            = MatrixTransformPoint(back, { RoundToInt(eye->centre.x * 20), RoundToInt(eye->centre.y * 20) });
        auto* const own = new PerspectiveProjectionData({ float(centre.x) / 20, float(centre.y) / 20 });
        own->width = eye->width;
        own->SetFocalLength(eye->GetFocalLength() / std::hypot(MatrixGetA(toStage), MatrixGetB(toStage)));
        clip.EnsureOwnProps();
        m_before = std::exchange(clip.props->perspective, own);
        m_isChanged = true;
    }
    ~EyeOfStage() override { Unlock(); }

private:
    void Enter() override { }
    void Leave() override
    {
        if (m_isChanged)
            delete std::exchange(m_clip.props->perspective, m_before);
    }

    SObject& m_clip;
    PerspectiveProjectionData* m_before = nullptr;
    bool m_isChanged = false;
};

// Something around a clip, which then lies there as on its stage: what is drawn itself is drawn without its matrix,
// and a grid keeps the corners of what it stretches only.
class Surroundings : AbortableLock {
public:
    explicit Surroundings(SObject& clip)
        : m_clip(clip)
        , m_parent(clip.parent)
        , m_previous(clip.previousSibling)
        , m_next(clip.nextSibling)
        , m_root(SObject::Create(clip.GetPlayer()))
    {
        Lock();
        if (!m_root)
            return;
        m_root->kind = kKindSprite;
        m_root->flags |= SObject::kVisible | (clip.flags & SObject::kOnStage);
        m_root->firstChild = m_root->lastChild = &clip;
        PutIntoTree(*m_root);
        clip.parent = m_root;
        clip.previousSibling = clip.nextSibling = nullptr;
    }
    ~Surroundings() override { Unlock(); }

    SObject* Root() const { return m_root; } // null without memory

private:
    void Enter() override { }
    void Leave() override
    {
        if (m_root)
            m_root->firstChild = m_root->lastChild = nullptr;
        PutIntoTree(m_clip);
    }
    // Where the clip was: what masks the clip or its children may lie around it.
    void PutIntoTree(SObject& node) const
    {
        node.parent = m_parent;
        node.previousSibling = m_previous;
        node.nextSibling = m_next;
        if (m_parent) {
            (m_previous ? m_previous->nextSibling : m_parent->firstChild) = &node;
            (m_next ? m_next->previousSibling : m_parent->lastChild) = &node;
        }
    }

    SObject& m_clip;
    SObject* const m_parent;
    SObject* const m_previous;
    SObject* const m_next;
    SObject* const m_root;
};

template <class Is> bool HasInside(SObject& root, Is is)
{
    SObject* node = &root;
    while (node && !is(*node))
        node = NextInSubtree(node, &root);
    return node;
}

bool IsInSpace(const SObject& node)
{
    return node.Has3DTransform();
}

// Whether its matrix alone says where its content lies, and nothing of that is cut off.
bool IsFlat(const SObject& node)
{
    return !IsInSpace(node) && !ScrollOf(node);
}

// Whether it looks the same before nothing, and without what surrounds it.
bool LooksTheSameAlone(SObject& node)
{
    const auto mixes = [](const SObject& each) { return each.props->blendMode > kBlendNormal; };
    return node.props->scale9Grid.IsEmpty() && !HasInside(node, mixes) && !HasInside(node, IsInSpace);
}

// Two pictures mask each other by their alpha.
bool FadesOut(const SObject& masked, const SObject& mask)
{
    const auto isPicture = [](const SObject& node) {
        const DisplaySurface* const own = node.IsCacheRequested() ? node.PeekDisplaySurface() : nullptr;
        return own && (own->current.flags & CacheParams::kKeepsPicture)
            && !(own->current.flags & CacheParams::kOpaqueBackground);
    };
    return isPicture(masked) && isPicture(mask);
}

} // namespace

ShapePrinter::ShapePrinter(PrintedPages* pages, SObject& clip, const IntRect& area, double scale)
    : m_pages(pages)
    , m_clip(clip)
    , m_area(area)
    , m_scale(scale)
    , m_text(clip.GetPlayer()->text)
{
}

ShapePrinter::~ShapePrinter()
{
    m_clip.InvalidateCachedRenderingDeep(false); // the outlines are those of the paper
}

// From around the clip to the outlines on paper.
void ShapePrinter::SetPageMatrix(Matrix2D& out) const
{
    const double size = m_scale * kUnits / 20;
    MatrixSetScaleFloat(float(size), float(size), out);
    out.tx = -RoundToInt(m_area.xmin * size);
    out.ty = -RoundToInt(m_area.ymin * size);
}

std::vector<const SObject*> ShapePrinter::FindPictures()
{
    PrintedPages* const pages = std::exchange(m_pages, nullptr);
    Print(false);
    m_pages = pages;
    std::vector<const SObject*> pictures = std::exchange(m_pictures, {});
    return HasTooManyParts() ? std::vector<const SObject*> { &m_clip } : pictures;
}

void ShapePrinter::Print(bool asPixels)
{
    CorePlayer& player = *CorePlayer::Of(&m_clip);
    DisplayContext& display = *DisplayContext::Of(&m_clip);
    static TextHooks s_outlines;
    const Instead<TextHooks*> outlines(player.text, &s_outlines);
    const Instead<bool> vector(display.vectorPrint, true);
    const Instead<double> lines(display.screenPixel, m_scale * kUnits);
    const EyeOfStage eye(m_clip);
    DrawTransform page, transform;
    SetPageMatrix(page.matrix);
    transform.Combine(page, m_clip.matrix, nullptr);
    if (asPixels || (m_pages && HasTooManyParts()))
        PrintAsPicture(m_clip, transform);
    else
        PrintNode(m_clip, transform);
}

// What a mask lets through.
struct ShapePrinter::Mask {
    bool isThere = false;
    std::vector<PrintedEdge> edges {};
    bool isWinding = false;
};

void ShapePrinter::BeginMask(const Mask& mask) const
{
    if (m_pages)
        BeginPrintedMask(m_pages, mask.edges, mask.isWinding);
}

void ShapePrinter::EndMask() const
{
    if (m_pages)
        EndPrintedMask(m_pages);
}

// False when it is made of several areas, which may overlap, and when something in it lies in space or is scrolled.
bool ShapePrinter::AddOutline(SObject& mask, DrawTransform& transform, Mask& outline) const
{
    if (!HasStackSpace() || !IsFlat(mask))
        return false;
    outline.isThere = true;
    mask.BuildRenderEdges(transform, nullptr, SObject::EdgeForm::areas);
    if (const RFillStyle* const fill = mask.cachedFills) {
        if (fill->next || !outline.edges.empty())
            return false;
        AddEdges(outline.edges, outline.isWinding, mask.cachedEdges, fill);
    }
    for (SObject* child = mask.firstChild; child; child = child->nextSibling) {
        if (IsMask(*child))
            continue;
        DrawTransform own;
        own.Combine(transform, child->matrix, nullptr);
        if (!AddOutline(*child, own, outline))
            return false;
    }
    return true;
}

// These answer false when a mask has no plain outline.

bool ShapePrinter::FindMask(SObject& node, Mask& mask) const
{
    SObject* const found = node.flags & SObject::kIsMask ? nullptr : static_cast<SObject*>(node.props->maskLink);
    const SObject* top = found;
    bool isFlat = true;
    while (top && top != &m_clip) {
        isFlat &= IsFlat(*top);
        top = top->parent;
    }
    if (!top)
        return !found; // a mask may lie elsewhere on the stage
    if (!isFlat || FadesOut(node, *found))
        return false;
    DrawTransform page, own;
    SetPageMatrix(page.matrix);
    Matrix2D onPage = MatrixToPage(m_clip, *found);
    own.Combine(page, onPage, nullptr);
    return AddOutline(*found, own, mask);
}

bool ShapePrinter::FindClipLayers(SObject& node, DrawTransform& transform, Masks& masks) const
{
    std::vector<int> ends;
    for (SObject* child = node.firstChild; child; child = child->nextSibling) {
        while (!ends.empty() && child->depth > ends.back())
            ends.pop_back();
        const int end = child->props->clipDepth;
        if (!end)
            continue;
        DrawTransform own;
        own.Combine(transform, child->matrix, nullptr);
        masks.emplace_back();
        const bool isNested = ends.empty() || end <= ends.back();
        if (!isNested || !AddOutline(*child, own, masks.back()))
            return false;
        ends.push_back(end);
    }
    return true;
}

void ShapePrinter::PrintNode(SObject& node, DrawTransform& transform)
{
    Mask mask;
    if (!HasStackSpace() || PaintBreak::IsDue())
        return;
    if (!FindMask(node, mask)) {
        PrintAsPicture(node, transform, true);
        return;
    }
    if (mask.isThere)
        BeginMask(mask);
    PrintUnmasked(node, transform);
    if (mask.isThere)
        EndMask();
}

void ShapePrinter::PrintUnmasked(SObject& node, DrawTransform& transform)
{
    if (node.kind == kKindEditText && IsPrintedAsText(node)) {
        if (m_pages)
            PrintField(node, transform);
        return;
    }
    Masks clipLayers;
    const bool isPlain = IsPlain(node) && FindClipLayers(node, transform, clipLayers);
    if (isPlain)
        node.BuildRenderEdges(transform, nullptr, SObject::EdgeForm::drawing);
    const bool hasAreas = isPlain && AreAreas(node.cachedFills);
    if (!isPlain || (!hasAreas && !node.firstChild)) {
        PrintAsPicture(node, transform);
        return;
    }
    if (m_pages && hasAreas)
        PrintAreas(m_pages, node.cachedEdges, node.cachedFills);
    else if (m_pages)
        PrintGround(node, transform);
    PrintChildren(node, transform, clipLayers);
}

void ShapePrinter::PrintChildren(SObject& node, DrawTransform& transform, const Masks& clipLayers)
{
    std::vector<int> ends; // of the layers that are in force: the last depths
    auto next = clipLayers.begin();
    for (SObject* child = node.firstChild; child; child = child->nextSibling) {
        while (!ends.empty() && child->depth > ends.back()) {
            EndMask();
            ends.pop_back();
        }
        if (child->props->clipDepth) {
            BeginMask(*next);
            ends.push_back(child->props->clipDepth);
            ++next;
            continue;
        }
        if (!(child->flags & SObject::kVisible) || child->flags & SObject::kIsMask)
            continue;
        DrawTransform own;
        own.Combine(transform, child->matrix, &child->props->colorTransform);
        PrintNode(*child, own);
    }
    for (size_t i = 0; i < ends.size(); i++)
        EndMask();
}

// Its box, and the text in its own font.
void ShapePrinter::PrintField(SObject& node, DrawTransform& transform)
{
    node.BuildRenderEdges(transform, nullptr, SObject::EdgeForm::drawing);
    if (const ShapeList* const box = node.GetEditText()->GetBoxShapes())
        PrintAreas(m_pages, box->edges, box->fills);
    PrintedWords(m_pages, m_clip, m_area, m_scale).AddVisible(node, transform.colorTransform);
}

// What a node draws behind its children, which stay sharp before a gradient or a bitmap.
void ShapePrinter::PrintGround(SObject& node, const DrawTransform& transform)
{
    LeftOut children;
    children.AddSiblings(node.firstChild);
    PrintAsPicture(node, transform);
}

void ShapePrinter::PrintAsPicture(SObject& node, const DrawTransform& transform, bool isMaskedInside)
{
    const bool isAlone = &node == &m_clip || (!isMaskedInside && LooksTheSameAlone(node));
    if (!m_pages) {
        m_pictures.push_back(&node);
        m_parts += !isAlone;
        return;
    }
    Matrix2D identity, matrix = transform.matrix;
    MatrixIdentity(identity, node.GetPlayer());
    IntRect own = node.GetContentBounds(identity);
    if (own.IsEmpty())
        return;
    own.xmax += 20; // where the border of a field lies
    own.ymax += 20;
    IntRect units = MatrixTransformRect(matrix, own);
    units.UnionWith(MeasureShown(node, matrix, false, nullptr)); // lines that never scale stand out of what is shrunk
    units.Inflate(int(FilterReach(node) * m_scale * kUnits));
    const double pageWidth = m_area.Width() / 20.0 * m_scale, pageHeight = m_area.Height() / 20.0 * m_scale;
    Place place = { 0, 0, pageWidth, pageHeight };
    if (!HasInside(node, IsInSpace)) { // else it may be seen anywhere
        const auto dotBefore = [](int at) { return std::max(std::floor(at / kUnits * kDots) / kDots, 0.0); };
        const auto dotBehind = [](int at, double end) { return std::min(std::ceil(at / kUnits * kDots) / kDots, end); };
        place.left = dotBefore(units.xmin);
        place.top = dotBefore(units.ymin);
        place.width = dotBehind(units.xmax, pageWidth) - place.left;
        place.height = dotBehind(units.ymax, pageHeight) - place.top;
    }
    if (place.width <= 0 || place.height <= 0)
        return;
    const Instead<TextHooks*> fonts(CorePlayer::Of(&node)->text, m_text);
    DrawTransform page, whole;
    SetPageMatrix(page.matrix);
    whole.Combine(page, m_clip.matrix, nullptr);
    Picture picture;
    bool isDrawn = false;
    if (&node == &m_clip && node.props->scale9Grid.IsEmpty()) { // what is on it may mix with the paper
        const uint32_t ground = GroundOfPage(m_clip) | 0xff000000;
        isDrawn = Draw(node, transform, place, ground, picture);
        for (uint32_t& pixel : picture.pixels)
            pixel = OverGround(pixel, ground);
    } else if (!isAlone) {
        isDrawn = DrawPart(m_clip, whole, node, place, picture);
    } else if (node.props->scale9Grid.IsEmpty()) {
        isDrawn = Draw(node, transform, place, 0, picture);
    } else {
        const Surroundings around(node);
        isDrawn = around.Root() && Draw(*around.Root(), page, place, 0, picture);
    }
    if (isDrawn && !PaintBreak::IsDue())
        PrintPicture(m_pages, picture.pixels.begin(), picture.columns, picture.rows, place.left, place.top, place.width,
            place.height);
}
