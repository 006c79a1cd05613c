#include "display/StageCanvas.h"

#include "display/DisplayHooks.h"
#include "raster/RRasterizer.h"
#include "runtime/PlayerTrace.h"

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
        TraceAssert();
        index = 0;
    }
    return m_rects[index];
}

// ---- What is drawn into

RenderContext::RenderContext(DisplayHooks* owner, StageCanvas* shownOn)
    : rasterizer(new RRasterizer(owner))
    , display(shownOn)
    , player(owner)
{
    pixelScale = rasterizer->GetScale();
}

RenderContext::~RenderContext()
{
    delete rasterizer;
}

// ---- A stage

StageCanvas::StageCanvas(DisplayHooks* owner)
    : RenderContext(owner, this)
{
}

void StageCanvas::MarkRenderNeeded()
{
    renderNeeded = true;
    changedUnderMouse = true;
    ResetMouseHitCache();
}

void StageCanvas::AddDirtyRect(const IntRect& rect, bool inflate)
{
    if (!active || drawingIntoBitmap || rect.IsEmpty())
        return;
    IntRect area = rect;
    if (inflate)
        area.Inflate(2 * pixelScale);
    dirtyRects.Add(area);
}

IntRect ToPixels(const IntRect& rect, int scale)
{
    const auto up = [scale](int value) { return int((int64_t(value) + scale - 1) / scale); };
    IntRect pixels = rect;
    RectDivideByScale(pixels, scale);
    pixels.xmax = up(rect.xmax);
    pixels.ymax = up(rect.ymax);
    return pixels;
}

bool StageCanvas::IsInView(const IntRect& rect) const
{
    return m_viewRect.IsEmpty() || ToPixels(rect, pixelScale).Overlaps(m_viewRect);
}

RRasterizer* StageCanvas::GetRasterizer() const
{
    if (!rasterizer)
        TraceAssert();
    return rasterizer;
}

Matrix2D StageCanvas::GetScaledMatrix() const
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

int GetAntialiasScale(const StageCanvas* display, DisplayHooks* player)
{
    if (!display && player)
        display = player->GetMainCanvas();
    return display ? display->pixelScale : 4;
}

double GetLineUnit(const StageCanvas* display, DisplayHooks* player)
{
    return display && display->screenPixel > 0 ? display->screenPixel : GetAntialiasScale(display, player);
}
