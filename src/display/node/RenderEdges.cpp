// The outlines and fills of a node's own content, by its kind.

#include "display/node/RenderEdges.h"
#include "display/EditTextHooks.h"
#include "display/SObject.h"
#include "display/TextHooks.h"
#include "display/VideoHooks.h"
#include "display/node/Changes.h"

#include "display/Curve.h"
#include "display/DisplayHooks.h"
#include "display/DisplaySurface.h"
#include "display/DrawCommandBuffer.h"
#include "display/GlyphTables.h"
#include "display/ShapeEdges.h"
#include "display/ShapeFills.h"
#include "display/ShapeParser.h"
#include "display/StageCanvas.h"
#include "display/StaticText.h"
#include "display/Stroker.h"
#include "memory/OwnedPtr.h"
#include "raster/BitmapDataLink.h"
#include "raster/BitmapSurface.h"
#include "raster/FillMatrices.h"
#include "raster/GpuTarget.h"
#include "raster/REdge.h"
#include "raster/RFillStyle.h"
#include "raster/RRasterizer.h"
#include "raster/bitmapdata/PixelCopy.h"
#include "runtime/PaintBreak.h"
#include "runtime/PlayerTrace.h"

#include <cmath>

static void BuildShape(SObject& node, DrawTransform& transform, const Scale9Mapping* scale9, SObject::EdgeForm form);
static void BuildStaticText(SObject& node, DrawTransform& transform, SObject::EdgeForm form);
static void BuildVideo(SObject& node, DrawTransform& transform, SObject::EdgeForm form);
static void BuildBitmap(SObject& node, DrawTransform& transform, SObject::EdgeForm form);

namespace {

// One direction has no extent at all.
bool IsFlat(const Matrix2D& m)
{
    return (MatrixGetA(m) == 0 && MatrixGetB(m) == 0) || (MatrixGetC(m) == 0 && MatrixGetD(m) == 0);
}

Matrix2D ScaleMatrix(double x, double y)
{
    Matrix2D m;
    MatrixSetScaleFloat(float(x), float(y), m);
    return m;
}

} // namespace

// Moves the outline of a shape where that gives the same as building it anew. Pictures and
// gradients have a place of their own, and lines lie on pixels.
static bool MoveOutline(SObject& node, const Matrix2D& place)
{
    if (node.kind != kKindShape || !node.cachedMatrix.HasSameTerms(place))
        return false;
    for (const RFillStyle* fill = node.cachedFills; fill; fill = fill->next) {
        if (fill->GetKind() != kFillSolid)
            return false;
    }
    const int x = WrapSub(place.tx, node.cachedMatrix.tx), y = WrapSub(place.ty, node.cachedMatrix.ty);
    const bool byWholePixels = !((x | y) & (node.GetRasterContext()->GetScale() - 1));
    const auto isNear = [](int32_t v) { return std::abs(int64_t(v)) < 16000; }; // far edges were cut
    if (!isNear(x) || !isNear(y))
        return false;
    for (const REdge* edge = node.cachedEdges; edge; edge = edge->next) {
        if ((edge->kind == REdgeKind::kWinding && !byWholePixels) || !isNear(edge->x0) || !isNear(edge->x1)
            || !isNear(edge->cx) || !isNear(edge->y0) || !isNear(edge->y1))
            return false;
    }
    for (REdge* edge = node.cachedEdges; edge; edge = edge->next) {
        for (int32_t* column : { &edge->x0, &edge->cx, &edge->x1 })
            *column += x;
        for (int32_t* row : { &edge->y0, &edge->cy, &edge->y1 })
            *row += y;
    }
    node.cachedMatrix = place;
    return true;
}

// Whether what is there serves the form and place that are asked for.
static bool HasEdgesFor(
    SObject& node, const DrawTransform& transform, const Scale9Mapping* scale9, SObject::EdgeForm form)
{
    if (!node.cachedEdges && !node.cachedFills)
        return false;
    const bool formFits = node.cachedForm == form
        || (node.cachedForm == SObject::EdgeForm::drawing && form == SObject::EdgeForm::content);
    if (formFits && (!node.cachedFills || node.cachedFills->GetOwner() == node.GetRasterContext())
        && (form != SObject::EdgeForm::drawing || node.cachedColors == transform.colorTransform)
        && (node.cachedMatrix == transform.matrix || (!scale9 && MoveOutline(node, transform.matrix))))
        return true;
    FreeOutline(node); // copies of it may be clipping already
    if (node.kind == kKindEditText && node.props->editText)
        node.props->editText->ReleaseCachedDrawing(); // of which the outline was a part
    return false;
}

void SObject::BuildRenderEdges(DrawTransform& transform, const Scale9Mapping* scale9, SObject::EdgeForm form)
{
    DisplayHooks* player = GetPlayer();
    const bool hasMore = props->drawCommands && props->drawCommands->HasMoreThanEdges();
    if ((HasEdgesFor(*this, transform, scale9, form) && !hasMore) || !character || player->abortStatus)
        return;
    if (IsFlat(transform.matrix) && GetSwfVersion() >= 8)
        return;
    cachedMatrix = transform.matrix;
    cachedColors = transform.colorTransform;
    cachedForm = EdgeForm::unfinished; // and so it stays when memory runs out
    EditTextHooks* builtField = nullptr;

    switch (CharacterKind(kind)) {
    case kKindShape:
    case kKindSprite:
    case kKindRootMovie:
    case kKindStage:
        if (props->drawCommands)
            props->drawCommands->BuildEdges(
                this, transform, scale9, form == SObject::EdgeForm::areas, form != SObject::EdgeForm::drawing);
        else if (kind == kKindShape)
            BuildShape(*this, transform, scale9, form);
        break;
    case kKindMorphShape:
        BuildShape(*this, transform, scale9, form);
        break;
    case kKindStaticText:
        BuildStaticText(*this, transform, form);
        break;
    case kKindEditText:
        if (EditTextHooks* field = props->editText; field && !field->HasShapes()) {
            field->SetColorTransform(transform.colorTransform);
            field->BuildShapes(transform, form == EdgeForm::drawing);
            builtField = field;
        }
        break;
    case kKindVideo:
        BuildVideo(*this, transform, form);
        break;
    case kKindScriptBitmap:
        BuildBitmap(*this, transform, form);
        break;
    case kKindButton:   // its states have pictures
    case kKindTextLine: // it draws itself
    case kKindNone:     // and these are never placed
    case kKindBitmap:
    case kKindFont:
    case kKindSound:
    case kKindDataBlob:
    case kKindAlias:
        break;
    }
    cachedForm = form;
    if (PaintBreak::IsDue()) { // it may be unfinished
        FreeOutline(*this);
        if (builtField)
            builtField->ReleaseCachedDrawing();
    }
}

const ShapeList* BuildNearEdges(
    SObject& node, DrawTransform& transform, const Scale9Mapping* scale9, SObject::EdgeForm form, const IntRect& area)
{
    DrawCommandBuffer* const drawing = node.character && !scale9 ? node.props->drawCommands : nullptr;
    if (!drawing || !drawing->IsLong() || IsFlat(transform.matrix) || node.GetPlayer()->abortStatus)
        return nullptr;
    return drawing->BuildNear(&node, transform, area, form == SObject::EdgeForm::areas);
}

// A drawing that scripts renew in each frame is asked about few points each time, and of a long one only a part lies
// near the point.
bool HitTestOutline(
    SObject& node, DrawTransform& transform, const Scale9Mapping* scale9, IntPoint point, SObject::EdgeForm form)
{
    constexpr int kFew = 16;
    DrawCommandBuffer* const drawing = node.character && !scale9 ? node.props->drawCommands : nullptr;
    if (drawing && !IsFlat(transform.matrix) && !node.GetPlayer()->abortStatus
        && (drawing->IsLong() || (drawing->GetHitTestCount() < kFew && !HasEdgesFor(node, transform, scale9, form))))
        return drawing->HitTestOnce(&node, transform, point, form == SObject::EdgeForm::areas);
    node.BuildRenderEdges(transform, scale9, form);
    return EdgeListHitTest(node.cachedEdges, node.cachedFills, point);
}

// ---- Shapes

// To the styles.
static void BeginShape(ShapeParser& parser, int tag)
{
    // Behind the rectangles stand the flags of the newest tags.
    const bool morphs = tag == kTagDefineMorphShape || tag == kTagDefineMorphShape2;
    const bool newest = tag == kTagDefineShape4 || tag == kTagDefineMorphShape2;
    IntRect skipped;
    for (int i = 0; i < (morphs ? 2 : 1) * (newest ? 2 : 1); i++)
        parser.GetRect(skipped);
    if (newest)
        parser.GetByte();
    parser.colorsWithAlpha = morphs || tag == kTagDefineShape3 || newest;
    parser.newLineStyles = newest;
    parser.extendedCounts = tag != kTagDefineShape;
}

int ReadStrokeKinds(SObject& node)
{
    const CharacterDef& shape = *node.character;
    if (!shape.tagData)
        return 0;
    const bool morphs = node.kind == kKindMorphShape;
    const OutlineAside aside(node); // the records bring another one
    Matrix2D identity;
    MatrixIdentity(identity, node.GetPlayer());
    ShapeParser parser(node.GetPlayer(), &node, shape.tagData, 0, shape.tagLength, identity);
    BeginShape(parser, shape.tagCode);
    parser.plainFills = true;
    if (morphs)
        parser.GetDWord(); // where the other outline begins
    if (!(morphs ? parser.GetMorphStyles() : parser.GetStyles()))
        return 0;
    parser.ReadStyleBits();
    int kinds = 0;
    Curve curve, mapped;
    while (parser.GetEdge(curve, mapped) != ShapeParser::kEnd) {
        if (parser.line == 0)
            continue;
        const int flags = parser.Line(parser.line).flags;
        kinds |= (flags & kLineScaleMask) == kLineScaleMask ? 0 : kScalingStrokes;
        kinds |= flags & kLineScaleMask ? kNonScalingStrokes : 0;
        kinds |= IsPointedLine(flags) ? kPointedStrokes : 0;
        kinds |= flags & kLinePixelHinting ? kHintedStrokes : 0;
        if (!parser.newLineStyles)
            break;
    }
    return kinds;
}

IntRect MeasureShape(SObject& node, const Matrix2D& toDevice, const Scale9Mapping* scale9)
{
    const CharacterDef& shape = *node.character;
    if (!shape.tagData) // scripts draw into it
        return {};
    const OutlineAside aside(node);
    ShapeParser parser(node.GetPlayer(), &node, shape.tagData, 0, shape.tagLength, toDevice);
    BeginShape(parser, shape.tagCode);
    parser.scale9 = scale9;
    parser.morphRatio = node.props->ratio;
    parser.plainFills = true;
    if (node.kind == kKindMorphShape)
        BuildMorphEdges(parser, true);
    else
        BuildShapeEdges(parser, { .isMeasured = true });
    IntRect covered;
    for (RFillStyle* fill = node.cachedFills; fill; fill = fill->next)
        covered.UnionWith(fill->GetExtra().rects[0]);
    return covered;
}

static void BuildShape(SObject& node, DrawTransform& transform, const Scale9Mapping* scale9, SObject::EdgeForm form)
{
    const CharacterDef& shape = *node.character;
    if (!shape.tagData)
        return;
    DisplayHooks* player = node.GetPlayer();
    const bool morphs = node.kind == kKindMorphShape;
    ShapeParser parser(player, &node, shape.tagData, 0, shape.tagLength, transform.matrix);
    BeginShape(parser, shape.tagCode);
    parser.colorTransform = &transform.colorTransform;
    parser.scale9 = scale9;
    parser.morphRatio = node.props->ratio;
    parser.forceSmoothing = node.parent && (node.parent->props->propFlags & SObjectProps::kForceSmoothing);
    parser.plainFills = form != SObject::EdgeForm::drawing;
    parser.withoutLines = form == SObject::EdgeForm::areas;
    const bool winding = !morphs && node.GetSwfVersion() >= 10 && (shape.shape.flags & kWindingFill);
    const bool whole = morphs ? BuildMorphEdges(parser) : BuildShapeEdges(parser, { .windingFill = winding });
    if (!whole)
        shape.ReportCorrupt(*player);
}

// ---- Static text

namespace {

struct GlyphBuilder {
    SObject* node;
    DrawTransform& transform;
    GlyphContextHooks* context; // null: all glyphs are drawn as shapes
    bool plain;
    uint32_t fillIndex = 0;
    RFillStyle* selectionFill = nullptr;
    RFillStyle* fill = nullptr;
    uint32_t color = 0;
    bool corrupt = false;

    bool Add(const StaticGlyphInfo& glyph);
    bool AddShape(const StaticGlyphInfo& glyph);
};

bool GlyphBuilder::Add(const StaticGlyphInfo& glyph)
{
    IntRect box;
    if (glyph.selected && selectionFill && node->GetGlyphBox(glyph.font, glyph.glyph, box)) {
        box.Inflate(32);
        AddTransformedRectToRegion(box, glyph.matrix, selectionFill, node->GetDisplay(), node->cachedEdges);
    }
    constexpr int kLargestBitmapGlyph = 5120; // sub-pixels high
    const int scale = node->GetRasterContext()->GetScale();
    if (context && int64_t(glyph.height) * scale <= kLargestBitmapGlyph) {
        const int code = GlyphTables(glyph.font).Code(glyph.glyph);
        if (code >= 0
            && context->AddGlyph(
                glyph.font, uint16_t(code), glyph.height, glyph.color, glyph.matrix.tx, glyph.matrix.ty))
            return true;
    }
    return AddShape(glyph);
}

bool GlyphBuilder::AddShape(const StaticGlyphInfo& glyph)
{
    const CharacterDef& font = *glyph.font;
    const int offset = GlyphTables(glyph.font).ShapeOffset(glyph.glyph);
    if (offset < 0) {
        corrupt = glyph.glyph < font.font.glyphCount;
        return !corrupt;
    }
    if (!fill || color != glyph.color) {
        color = glyph.color;
        fill = plain ? AddFillRecord(node, fillIndex)
                     : AddSolidFillRecord(node, color, &transform.colorTransform, fillIndex);
    }
    ShapeParser parser(node->GetPlayer(), node, font.font.data, offset, font.font.length, glyph.matrix);
    parser.SetFill(fill);
    // Letters may reach over one another.
    BuildShapeEdges(parser, { .readStyles = false, .windingFill = true });
    return true;
}

} // namespace

static void BuildStaticText(SObject& node, DrawTransform& transform, SObject::EdgeForm form)
{
    const bool drawing = form == SObject::EdgeForm::drawing;
    DisplayHooks* player = node.GetPlayer();
    const OwnedPtr<GlyphContextHooks> context(drawing ? player->text->OpenGlyphContext(&node, transform) : nullptr);
    GlyphBuilder builder = { &node, transform, context.Get(), !drawing };
    const SelectionRecord* selection = node.props->textSelection;
    if (drawing && selection && selection->selectedCount > 0 && !node.GetDisplay()->printing)
        builder.selectionFill
            = AddSolidFillRecord(&node, selection->color, &transform.colorTransform, builder.fillIndex);
    const auto add = [](StaticGlyphInfo& glyph, void* user) { return static_cast<GlyphBuilder*>(user)->Add(glyph); };
    node.ForEachStaticGlyph(&transform.matrix, add, &builder);
    if (builder.corrupt)
        node.character->ReportCorrupt(*player);
}

// ---- Video

// Brings an embedded video to its frame: from the last decoded one on, or from the
// nearest frame before it that needs no other.
static bool DecodeEmbeddedVideo(SObject& self)
{
    const VideoData& video = self.character->video;
    TimelineHooks* movie = self.character->movie;
    SParserBuffer* bytes = movie ? movie->GetMovieData() : nullptr;
    if (!video.frameCount || !video.frameOffsets || !bytes)
        return false;
    if (!self.props->videoSource) {
        VideoHooks* source = self.GetPlayer()->CreateVideoDisplay(self);
        if (!source)
            return false;
        self.SetVideoSource(source);
        source->Release(); // the node holds it
    }
    const int wanted
        = (video.fixedFrame == VideoData::kFollowRatio ? self.props->ratio : video.fixedFrame) % video.frameCount;
    const int shown = self.props->decodedFrame == SObjectProps::kNoDecodedFrame ? -1 : self.props->decodedFrame;
    if (shown == wanted)
        return true;

    VideoHooks& source = *self.props->videoSource;
    const auto data = [&](int frame) { return bytes->Data() + video.frameOffsets[frame]; };
    const auto isThere = [&](int frame) { return video.frameLengths[frame] > 0; };
    int first = wanted;
    while (first > 0 && first != shown + 1
        && !(isThere(first) && source.IsKeyFrame(data(first), video.frameLengths[first])))
        first--;
    for (int frame = first; frame <= wanted && !PaintBreak::IsDue(); frame++) {
        if (isThere(frame))
            source.Decode(&self, data(frame), video.frameLengths[frame]);
        self.SetDecodedFrame(uint16_t(frame)); // the next paint goes on there
    }
    return true;
}

static void BuildVideo(SObject& node, DrawTransform& transform, SObject::EdgeForm form)
{
    const VideoData& video = node.character->video;
    uint32_t index = 0;
    if (form != SObject::EdgeForm::drawing) {
        AddTransformedRectToRegion(
            node.character->bounds, transform.matrix, AddFillRecord(&node, index), node.GetDisplay(), node.cachedEdges);
        return;
    }
    // Without frames it waits for a camera.
    if (!node.props->videoStream && video.frameCount > 0 && !DecodeEmbeddedVideo(node))
        return;
    if (!node.props->videoSource)
        return;
    if (!node.props->videoImage)
        node.SetVideoImage(new BitmapImage);
    BitmapImage* image = node.props->videoImage;
    if (!node.props->videoSource->UpdateBitmap(image) || image->width <= 0 || image->height <= 0)
        return;

    RFillStyle* fill = AddFillRecord(&node, index);
    if (!fill)
        return;
    const IntRect& area = node.character->bounds;
    Matrix2D picture = ScaleMatrix(double(area.Width()) / image->width, double(area.Height()) / image->height);
    picture.tx = area.xmin;
    picture.ty = area.ymin;
    FillMatrix placed;
    const bool visible = ComputeBitmapFillMatrix({ picture, transform.matrix, fill->GetOwner()->GetScale() }, placed);
    fill->SetBitmapFill(transform.colorTransform, visible ? image : nullptr, placed, true, node.HasVideoSmoothing());
    AddTransformedRectToRegion(area, transform.matrix, fill, node.GetDisplay(), node.cachedEdges);
}

// ---- Script bitmaps

// Whether a pixel of the bitmap covers one of the device.
static bool IsPixelSize(const Matrix2D& toDevice, int unit)
{
    const auto isPixel = [unit](double term) { return std::fabs(term - unit / 20.0) <= 10.0 / 65536; };
    return toDevice.IsPositiveScaleOnly() && isPixel(MatrixGetA(toDevice)) && isPixel(MatrixGetD(toDevice));
}

Matrix2D PlaceBitmap(const SObject& node, const Matrix2D& toDevice, int unit)
{
    const BitmapDataLink* const link = node.character->bitmapLink;
    const bool snaps = link
        && (link->snapping == BitmapDataLink::kSnapAlways
            || (link->snapping == BitmapDataLink::kSnapUnscaled && IsPixelSize(toDevice, unit)));
    Matrix2D place = toDevice;
    if (snaps) {
        place.tx = int32_t((int64_t(toDevice.tx) + unit / 2) & -unit);
        place.ty = int32_t((int64_t(toDevice.ty) + unit / 2) & -unit);
    }
    return place;
}

static void BuildBitmap(SObject& node, DrawTransform& transform, SObject::EdgeForm form)
{
    const BitmapDataLink* link = node.character->bitmapLink;
    BitmapImage* image = link ? link->GetImage() : nullptr;
    if (!image)
        return;
    uint32_t index = 0;
    RFillStyle* fill = AddFillRecord(&node, index);
    if (!fill)
        return;
    const IntRect area = { 0, image->width * 20, 0, image->height * 20 };
    if (form != SObject::EdgeForm::drawing) {
        AddTransformedRectToRegion(area, transform.matrix, fill, node.GetDisplay(), node.cachedEdges);
        return;
    }

    const int unit = fill->GetOwner()->GetScale();
    const Matrix2D toDevice = PlaceBitmap(node, transform.matrix, unit);
    FillMatrix placed;
    if (link->snapping != BitmapDataLink::kSnapNever && IsPixelSize(toDevice, unit)) {
        // Exactly one texel a pixel, so that it is copied.
        placed.tx = -int64_t(toDevice.tx / unit) * 65536;
        placed.ty = -int64_t(toDevice.ty / unit) * 65536;
    } else if (!ComputeBitmapFillMatrix({ ScaleMatrix(20, 20), toDevice, unit }, placed)) {
        return;
    }
    image->ScanTransparentBorder();
    const bool enlarged = std::abs(placed.a) < 0x10000 && std::abs(placed.d) < 0x10000;
    fill->SetBitmapFill(transform.colorTransform, image, placed, true, link->smoothing);
    AddTransformedRectToRegion(area, toDevice, fill, node.GetDisplay(), node.cachedEdges, nullptr,
        !image->transparentBorder || (enlarged && !link->smoothing));
}

// The shortcut for bitmaps that are shown pixel by pixel: they are copied. False when the
// bitmap must be drawn like any other content.
bool DrawBitmapFast(SObject& node, RRasterizer& rasterizer, const DrawTransform& transform, bool hasClip)
{
    BitmapSurface* target = rasterizer.HasTarget() ? rasterizer.GetTarget() : nullptr;
    if (!target || target->RefusesDirectCopy())
        return false;
    const BitmapDataLink* link = node.character->bitmapLink;
    if (!link || !link->bitmap->HasPixels())
        return true;
    BitmapImage& image = *link->GetImage();
    const bool isFree = !hasClip && transform.layers.GetCount() == 0 && !transform.colorTransform.flags
        && node.props->cacheSuppressed == 0 && !(node.flags & SObject::kIsMask);
    if (image.format < kBitmap16 || !isFree || !transform.matrix.IsPositiveScaleOnly())
        return false;

    const int unit = rasterizer.GetScale();
    const bool unscaled = IsPixelSize(transform.matrix, unit);
    const Matrix2D place = PlaceBitmap(node, transform.matrix, unit);
    IntPoint at = { place.tx, place.ty };
    if (GpuTarget* card = target->GetGpuTarget()) {
        IntRect shown = MatrixTransformRect(place, { 0, image.width * 20, 0, image.height * 20 });
        RectDivideByScale(shown, unit);
        BitmapSurface* copy = unscaled ? nullptr : link->bitmap->GetGpuCopy();
        return copy && card->StretchSurface(*copy, shown, link->smoothing);
    }
    if (!unscaled || image.format != kBitmap32 || (at.x | at.y) & (unit - 1))
        return false;

    const IntRect& area = rasterizer.GetClip();
    at = { at.x / unit, at.y / unit };
    const IntRect shown = { at.x, WrapAdd(at.x, image.width), at.y, WrapAdd(at.y, image.height) };
    const IntRect seen = { std::max(shown.xmin, area.xmin), std::min(shown.xmax, area.xmax),
        std::max(shown.ymin, area.ymin), std::min(shown.ymax, area.ymax) };
    if (area.IsEmpty() || seen.xmin >= seen.xmax || seen.ymin >= seen.ymax) {
        // Edges that are painted already look a little different below others. So each part is painted as the whole.
        if (rasterizer.HasContent() && shown.Overlaps({ 0, target->GetWidth(), 0, target->GetHeight() }))
            rasterizer.BeginPaint();
        return true;
    }
    if (!image.hasAlpha && seen == area) {
        rasterizer.ResetPaint(); // nothing that was drawn so far can be seen
        rasterizer.SetKeepTarget(true);
    } else {
        rasterizer.BeginPaint();
    }
    BitmapSurface* own = link->bitmap->GetSurface();
    const IntRect from = { seen.xmin - at.x, seen.xmax - at.x, seen.ymin - at.y, seen.ymax - at.y };
    const PixelTarget source = own ? PixelTarget(own) : PixelTarget(&image);
    PlayerBitmapData::CopyPixelsCore(source, target, from, { seen.xmin, seen.ymin }, nullptr, nullptr, false);
    return true;
}
