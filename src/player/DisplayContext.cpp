#include "player/DisplayContext.h"

#include "config/CoreGlobals.h"
#include "display/DisplaySurface.h"
#include "display/StageOutput.h"
#include "host/runtime/PlayerTrace.h"
#include "memory/Locks.h"
#include "player/CorePlayer.h"
#include "player/NodeTree.h"
#include "player/PlayerView.h"
#include "player/StagePlaneHooks.h"
#include "player/movie/ScriptPlayer.h"
#include "player/script/ScriptCalls.h"
#include "raster/RRasterizer.h"

#include "display/Painting.h"
#include "display/SObject.h"
#include "display/ShapeFills.h"
#include "raster/BitmapSurface.h"
#include "vm/VMObject.h"

#include <algorithm>
#include <cmath>
#include <utility>

static StageHostHooks s_noHost;

// ---- Dirty rectangles

void DirtyRectList::RemoveAt(int index)
{
    m_rects[index] = m_rects[--m_count];
}

static int64_t Area(const IntRect& rect)
{
    return int64_t(rect.Width()) * rect.Height();
}

void DirtyRectList::Add(const IntRect& rect)
{
    if (rect.IsEmpty())
        return;
    m_bounds.UnionWith(rect);
    IntRect added = rect;
    // What it touches joins it; the larger one may touch others.
    for (int i = 0; i < m_count;) {
        if (m_rects[i].ContainsRect(added))
            return;
        if (!m_rects[i].Overlaps(added)) {
            i++;
            continue;
        }
        added.UnionWith(m_rects[i]);
        RemoveAt(i);
        i = 0;
    }
    if (m_count < kMaxRects) {
        m_rects[m_count++] = added;
        return;
    }
    int best = 0;
    int64_t leastGrowth = INT64_MAX;
    for (int i = 0; i < m_count; i++) {
        IntRect united = m_rects[i];
        united.UnionWith(added);
        const int64_t growth = Area(united) - Area(m_rects[i]);
        if (growth < leastGrowth) {
            leastGrowth = growth;
            best = i;
        }
    }
    added.UnionWith(m_rects[best]);
    RemoveAt(best);
    IntRect bounds = m_bounds;
    Add(added);
    m_bounds = bounds;
}

const IntRect& DirtyRectList::Get(int index) const
{
    if (index < 0 || index >= m_count) {
        PlayerTrace("Assert");
        index = 0;
    }
    return m_rects[index];
}

// ---- What is drawn into

RenderContext::RenderContext(CorePlayer* player, DisplayContext* display)
    : rasterizer(new RRasterizer(player))
    , display(display)
    , player(player)
{
    pixelScale = rasterizer->GetScale();
}

RenderContext::~RenderContext()
{
    delete rasterizer;
}

DisplayContext::DisplayContext(CorePlayer* player)
    : RenderContext(player, this)
    , stageHost(&s_noHost)
    , m_root(player->collector)
{
    stage = CreateSObject(player);
    stage->character = player->tree.stageCharacter;
    stage->kind = kKindStage;
    stage->flags |= SObject::kVisible;
    MatrixIdentity(stage->matrix, player);
    mainSurface = new DisplaySurface(player, this);
    MakeStageHost();
}

void DisplayContext::MakeStageHost()
{
    if (StageHostHooks* host = stageHost == &s_noHost ? player->CreateStageHost(this) : nullptr)
        stageHost = host;
}

void DisplayContext::DropStageHost()
{
    std::exchange(stageHost, &s_noHost)->Destroy();
}

DisplayContext::~DisplayContext()
{
    DropStageHost();
    stage->DestroyChildren();
    stage->Release();
    mainSurface->Release();
}

// ---- Changes

void DisplayContext::MarkRenderNeeded()
{
    renderNeeded = true;
    changedUnderMouse = true;
    ResetMouseHitCache();
}

void DisplayContext::AddDirtyRect(const IntRect& rect, bool inflate)
{
    if (!active || drawingIntoBitmap || rect.IsEmpty())
        return;
    IntRect area = rect;
    if (inflate)
        area.Inflate(2 * pixelScale);
    dirtyRects.Add(area);
}

void DisplayContext::InvalidateStage()
{
    IntRect view = m_viewRect;
    if (!view.IsEmpty()) {
        RectMultiplyByScale(view, pixelScale);
        AddDirtyRect(view, false);
    }
    MarkRenderNeeded();
}

// ---- Drawing

// Sub-pixels to whole pixels, outwards.
static IntRect ToPixels(const IntRect& rect, int scale)
{
    const auto up = [scale](int value) { return int((int64_t(value) + scale - 1) / scale); };
    IntRect pixels = rect;
    RectDivideByScale(pixels, scale);
    pixels.xmax = up(rect.xmax);
    pixels.ymax = up(rect.ymax);
    return pixels;
}

bool DisplayContext::IsInView(const IntRect& rect) const
{
    return m_viewRect.IsEmpty() || ToPixels(rect, pixelScale).Overlaps(m_viewRect);
}

void DisplayContext::UpdateNodes()
{
    if (!renderNeeded)
        return;
    renderNeeded = false;
    Matrix2D toSubPixels = GetScaledMatrix();
    const MeasureScope measures;
    stage->UpdateSubtree(toSubPixels, 0);
    ResetMouseHitCache(); // scrolled and cached content lies in its new place only now
    PlaceFocusRect();
}

int DisplayContext::CollectDirtyRects(IntRect out[4])
{
    UpdateNodes();
    int count = 0;
    for (int i = 0; i < dirtyRects.Count(); i++) {
        IntRect pixels = ToPixels(dirtyRects.Get(i), pixelScale);
        pixels.IntersectWith(m_viewRect);
        if (!pixels.IsEmpty())
            out[count++] = pixels;
    }
    return count;
}

void TakeNewStagePictures(CorePlayer& player)
{
    SafeList::Iterator walk;
    walk.Begin(player.displays);
    while (auto* display = walk.Next<DisplayContext>()) {
        if (auto* const planes = dynamic_cast<StagePlaneHooks*>(display->stageObject))
            planes->takeNewPictures();
    }
}

int ListStagePictures(const DisplayContext& display, StagePicture (&pictures)[StagePlaneHooks::kMaxPictures])
{
    auto* const planes = dynamic_cast<StagePlaneHooks*>(display.stageObject);
    return planes ? planes->listPictures(pictures) : 0;
}

// Below everything else. A window that lays the pictures itself gets holes for them.
static void AddBackground(const DisplayContext& display, bool isTransparent, bool hasHoles)
{
    StagePicture pictures[StagePlaneHooks::kMaxPictures];
    IntRect places[StagePlaneHooks::kMaxPictures];
    BitmapImage* images[StagePlaneHooks::kMaxPictures];
    const int count = ListStagePictures(display, pictures);
    for (int i = 0; i < count; i++) {
        places[i] = pictures[i].place;
        images[i] = pictures[i].image;
    }
    RRasterizer& rasterizer = *display.rasterizer;
    rasterizer.AddBackground(display.backgroundColor & 0xffffff, isTransparent, places, hasHoles ? count : 0);
    if (!hasHoles)
        rasterizer.AddBitmapRects(places, images, count);
}

void DisplayContext::DrawRegion(BitmapSurface* target, int x, int y, int width, int height)
{
    if (!target || width <= 0 || height <= 0 || player->abortStatus)
        return;
    const LockGuard guard(player->frameLock);
    const IntRect region = { x, x + width, y, y + height };
    if (!target->Lock(&region))
        return;
    isDrawing = true;
    rasterizer->Attach(target, &region, pixelScale);
    rasterizer->ResetPaint();
    const bool transparent = (player->view.windowMode == 5 || isTransparent) && !stageHost->IsFullScreen();
    AddBackground(*this, transparent, presenter && presenter->LaysPictures() && target == surface);
    DrawTransform transform;
    transform.Reset(player);
    transform.matrix = GetScaledMatrix();
    const MeasureScope measures;
    stage->RenderChild({ *rasterizer, transform });
    ShapeList focusFrame;
    AddFocusFrame(focusFrame);
    rasterizer->PaintBits();
    rasterizer->ResetPaint();
    isDrawing = false;
    target->Unlock();
}

void DisplayContext::AddFocusFrame(ShapeList& frame)
{
    constexpr int kFramePixels = 2; // AddDirtyRect inflates by as much
    if (focusRect.IsEmpty() || printing)
        return;
    RFillStyle* fill = frame.fills = new RFillStyle(rasterizer);
    fill->SetSolidColor(nullptr, 255, 255, 0, 255);
    const int width = kFramePixels * pixelScale;
    IntRect outside = focusRect;
    outside.Inflate(width);
    IntRect sides[4];
    Matrix2D identity;
    MatrixIdentity(identity, player);
    for (int i = IntRect::Subtract(focusRect, outside, sides); i > 0; i--)
        AddTransformedRectToRegion(sides[i - 1], identity, fill, this, frame.edges);
    rasterizer->AddObject(frame.edges, fill, nullptr, nullptr);
}

void DisplayContext::DrawPendingInvalid()
{
    IntRect rects[DirtyRectList::kMaxRects];
    const int count = CollectDirtyRects(rects);
    for (int i = 0; i < count; i++)
        DrawRegion(surface, rects[i].xmin, rects[i].ymin, rects[i].Width(), rects[i].Height());
}

void DisplayContext::SetPresenter(StageOutput* newPresenter, BitmapSurface* newSurface)
{
    presenter = newPresenter;
    surface = newSurface;
    if (newSurface)
        surfaceFormat = newSurface->GetFormat();
}

RRasterizer* DisplayContext::GetRasterizer() const
{
    if (!rasterizer)
        PlayerTrace("Assert\n");
    return rasterizer;
}

Matrix2D DisplayContext::GetScaledMatrix() const
{
    Matrix2D view = viewMatrix;
    Matrix2D scale, scaled;
    if (view.IsFloat())
        MatrixSetScaleFloat(float(pixelScale), float(pixelScale), scale);
    else
        MatrixSetScaleFixed(pixelScale << 16, pixelScale << 16, scale);
    MatrixConcat(view, scale, scaled);
    return scaled;
}

// A 16.16 scale is cut, a twentieth to 3276: at the usual sizes the whole number is meant.
static double TwipsPerPixel(double scale)
{
    const double whole = std::round(1 / scale);
    return int(65536 / whole) == int(scale * 65536) ? whole : 1 / scale;
}

IntPoint DisplayContext::ToStage(IntPoint pixel) const
{
    const double scaleX = MatrixGetA(viewMatrix);
    const double scaleY = MatrixGetD(viewMatrix);
    if (scaleX == 0 || scaleY == 0)
        return { 0, 0 };
    return { RoundToInt((pixel.x - viewMatrix.tx) * TwipsPerPixel(scaleX)),
        RoundToInt((pixel.y - viewMatrix.ty) * TwipsPerPixel(scaleY)) };
}

void DisplayContext::SetBackgroundColor(uint32_t argb)
{
    if (backgroundColor == argb)
        return;
    backgroundColor = argb;
    InvalidateStage();
}

void DisplayContext::SetTransparent(bool transparent)
{
    if (isTransparent == transparent)
        return;
    isTransparent = transparent;
    transparencyChanged = true;
}

int GetAntialiasScale(const DisplayContext* display, const CorePlayer* player)
{
    if (!display && player)
        display = player->mainDisplay;
    return display ? display->pixelScale : 4;
}

// ---- Layout

void DisplayContext::GetStageSize(int& width, int& height) const
{
    if ((layout & kScaleModeMask) == kNoScale && stageWidth > 0 && stageHeight > 0) {
        width = stageWidth;
        height = stageHeight;
        return;
    }
    width = stageRect.IsEmpty() ? 0 : stageRect.Width() / 20;
    height = stageRect.IsEmpty() ? 0 : stageRect.Height() / 20;
}

void DisplayContext::RecalcStageLayout(int reason)
{
    const auto side = [](int64_t length) { return double(std::max<int64_t>(length, 1)); };
    const bool fullScreen = stageHost->IsFullScreen();
    IntRect source = stageRect;
    const IntRect& wanted = player->view.fullScreenRect;
    if (fullScreen && !wanted.IsEmpty())
        source = { wanted.xmin * 20, wanted.xmax * 20, wanted.ymin * 20, wanted.ymax * 20 };
    if (source.IsEmpty())
        source = { 0, 0, 0, 0 };
    IntRect view = { 0, source.Width() / 20, 0, source.Height() / 20 };
    stageHost->GetViewRect(view);
    m_viewRect = view;

    // Device pixels a pixel of the movie.
    const double ratioX = side(view.Width()) / side(source.Width() / 20);
    const double ratioY = side(view.Height()) / side(source.Height() / 20);
    double scaleX = 1;
    double scaleY = 1;
    switch (layout & kScaleModeMask) {
    case kShowAll:
        scaleX = scaleY = std::min(ratioX, ratioY);
        break;
    case kNoBorder:
        scaleX = scaleY = std::max(ratioX, ratioY);
        break;
    case kExactFit:
        scaleX = ratioX;
        scaleY = ratioY;
        break;
    }
    scaleX *= zoomFactor;
    scaleY *= zoomFactor;
    const auto offset = [](double space, bool atStart, bool atEnd) { return atStart ? 0 : atEnd ? space : space / 2; };
    const double left
        = offset(view.Width() - source.Width() / 20.0 * scaleX, layout & kAlignLeft, layout & kAlignRight);
    const double top
        = offset(view.Height() - source.Height() / 20.0 * scaleY, layout & kAlignTop, layout & kAlignBottom);
    const int panX = panRect.IsEmpty() ? 0 : panRect.xmin;
    const int panY = panRect.IsEmpty() ? 0 : panRect.ymin;
    if (UsesFloatMatrices(player))
        MatrixSetScaleFloat(float(scaleX / 20), float(scaleY / 20), viewMatrix);
    else
        MatrixSetScaleFixed(int(scaleX / 20 * 65536), int(scaleY / 20 * 65536), viewMatrix);
    viewMatrix.tx = view.xmin + RoundToInt(left - source.xmin / 20.0 * scaleX) + panX;
    viewMatrix.ty = view.ymin + RoundToInt(top - source.ymin / 20.0 * scaleY) + panY;

    layoutChanged = true;
    stage->SetDirty(SObject::kChanged);
    InvalidateStage();
    if (reason != kLayoutOther)
        player->media->ForgetDisplayRects();
}

void DisplayContext::OnResize()
{
    int oldWidth, oldHeight, width, height;
    GetStageSize(oldWidth, oldHeight);
    IntRect view = { 0, stageWidth, 0, stageHeight };
    stageHost->GetViewRect(view);
    stageWidth = view.Width();
    stageHeight = view.Height();
    RecalcStageLayout(kLayoutSize);
    GetStageSize(width, height);
    if ((width == oldWidth && height == oldHeight) || player->IsShuttingDown() || player->unloading)
        return;
    player->calls.BroadcastEvent("Stage", "onResize", nullptr, 0, false);
    if (player->vmHost)
        player->vmHost->dispatchResize(stageObject);
}

// ---- Under the mouse

SObject* DisplayContext::HitTestAtPoint(IntPoint point, int kind)
{
    if (hitCache.kind == kind && hitCache.point == point)
        return hitCache.node;
    if (!m_viewRect.ContainsPoint(point))
        return nullptr;
    DrawTransform transform;
    transform.Reset(player);
    transform.matrix = GetScaledMatrix();
    const IntPoint device = { point.x * pixelScale, point.y * pixelScale };
    SObject* found = nullptr;
    stage->FindHitTarget(found, transform, nullptr, device, device, false, kind);
    hitCache = { point, kind, found };
    return found;
}

SObject* DisplayContext::FindContentAt(IntPoint point)
{
    if (!m_viewRect.ContainsPoint(point))
        return nullptr;
    DrawTransform transform;
    transform.Reset(player);
    transform.matrix = GetScaledMatrix();
    TracedList<SObject> hits; // in the order in which they are drawn
    stage->HitTest(transform, { point.x * pixelScale, point.y * pixelScale }, true, false, &hits);
    return hits.Last();
}

void DisplayContext::ForgetNode(SObject* node)
{
    for (SObject*& remembered : rememberedNodes) {
        if (remembered == node)
            remembered = nullptr;
    }
    if (trackedNode == node)
        trackedNode = nullptr;
    if (hitCache.node == node)
        ResetMouseHitCache();
    if (savedFocus.node == node)
        savedFocus = SavedFocus();
    if (restrictingRoot == node)
        restrictingRoot = nullptr;
    if (focusNode == node)
        SetFocus(nullptr, 0, 0);
    player->media->DetachDisplayObject(node);
}

// ---- Render listeners

// Nobody is kept alive by listening.
struct DisplayContext::RenderListener : CollectedObject {
    TracedPointer<WeakHandle> dispatcher;
    TracedPointer<SecurityContext> context;
};

bool DisplayContext::RegisterRenderListener(VMObject* dispatcher, SecurityContext* context)
{
    WeakHandle* const handle = Collector::GetWeakHandle(dispatcher);
    bool isKnown = false;
    int kept = 0;
    for (int i = 0; i < m_renderListeners.Count(); i++) {
        RenderListener* const listener = m_renderListeners.At(i);
        if (!WeakHandle::Get(listener->dispatcher))
            continue;
        isKnown |= listener->dispatcher == handle && listener->context == context;
        if (kept != i)
            m_renderListeners.Set(kept, listener);
        kept++;
    }
    while (m_renderListeners.Count() > kept)
        m_renderListeners.RemoveAt(m_renderListeners.Count() - 1);
    if (isKnown)
        return false;
    RenderListener* listener = new (player->collector, kGCZeroFill | kGCPointers) RenderListener;
    listener->dispatcher = handle;
    listener->context = context;
    m_renderListeners.Add(player->collector, listener);
    return true;
}

bool DisplayContext::UnregisterRenderListener(VMObject* dispatcher, SecurityContext* context)
{
    const WeakHandle* const handle = Collector::GetWeakHandle(dispatcher);
    for (int i = 0; i < m_renderListeners.Count(); i++) {
        const RenderListener* listener = m_renderListeners.At(i);
        if (listener->dispatcher != handle || listener->context != context)
            continue;
        m_renderListeners.RemoveAt(i);
        return true;
    }
    return false;
}

// The dispatcher is null when it was collected.
bool DisplayContext::GetRenderListener(int index, VMObject*& dispatcher, SecurityContext*& context) const
{
    if (index < 0 || index >= m_renderListeners.Count())
        return false;
    dispatcher = static_cast<VMObject*>(WeakHandle::Get(m_renderListeners.At(index)->dispatcher));
    context = m_renderListeners.At(index)->context;
    return true;
}
