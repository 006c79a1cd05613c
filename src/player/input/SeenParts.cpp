#include "player/input/SeenParts.h"

#include "display/LeftOut.h"
#include "display/SObject.h"
#include "display/node/Changes.h"
#include "host/runtime/PaintBreak.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "raster/BitmapSurface.h"
#include "raster/PlayerBitmapData.h"

#include <algorithm>
#include <numeric>

namespace {

// The window down to a part of it, of which only that part has pixels.
class PartOfWindow : public BitmapSurface {
public:
    PartOfWindow(BitmapSurface& pixels, const IntRect& part)
        : BitmapSurface(pixels.GetPlayer(), nullptr, part.xmax, part.ymax, pixels.GetFormat(), 0)
        , m_pixels(pixels)
        , m_part(part)
    {
    }
    bool IsValid() const override { return true; }

protected:
    bool MapBits() override
    {
        m_rowBytes = m_pixels.GetRowBytes();
        m_bits = m_pixels.GetLockedBits();
        if (m_bits)
            m_bits -= ptrdiff_t(m_part.ymin) * m_rowBytes + ptrdiff_t(m_part.xmin) * SurfaceBytesPerPixel(m_pixels);
        return m_bits;
    }

private:
    BitmapSurface& m_pixels;
    const IntRect m_part;
};

// A part of the stage as the next frame would show it.
class Picture : AbortableLock {
public:
    Picture(DisplayContext& display, const IntRect& part)
        : m_bitmap(PlayerBitmapData::Create(display.player, part.Width(), part.Height(), false, 0))
    {
        Lock();
        IntRect changed[DirtyRectList::kMaxRects];
        display.CollectDirtyRects(changed); // brings the nodes up to date
        if (m_bitmap->HasSurface() && m_bitmap->GetSurface()->Lock()) {
            PartOfWindow target(*m_bitmap->GetSurface(), part);
            display.DrawRegion(&target, part.xmin, part.ymin, part.Width(), part.Height());
            m_bitmap->GetSurface()->Unlock();
        }
    }
    ~Picture() override { Unlock(); }

    uint32_t At(int x, int y) const { return m_bitmap->GetPixel(x, y); }

private:
    void Enter() override { }
    void Leave() override { m_bitmap->Release(nullptr); }

    PlayerBitmapData* const m_bitmap;
};

bool LookDifferent(uint32_t a, uint32_t b)
{
    constexpr int kPlain = 24; // of 255
    const auto isPlain = [&](int shift) { return abs(int(a >> shift & 0xff) - int(b >> shift & 0xff)) >= kPlain; };
    return isPlain(0) || isPlain(8) || isPlain(16);
}

// The last frame. Without a window all is shown.
class ShownPixels {
public:
    ShownPixels(BitmapSurface* surface, const IntRect& part)
        : m_surface(surface && surface->Lock(&part) ? surface : nullptr)
    {
        if (m_surface)
            m_first = SurfacePixelAddress(*m_surface, part, m_rowStep);
    }
    ~ShownPixels()
    {
        if (m_surface)
            m_surface->Unlock();
    }
    ShownPixels(const ShownPixels&) = delete;
    ShownPixels& operator=(const ShownPixels&) = delete;

    bool Differs(int x, int y, uint32_t from) const
    {
        if (!m_surface)
            return true;
        const uint8_t* const pixel
            = m_first + ptrdiff_t(y) * m_rowStep + ptrdiff_t(x) * SurfaceBytesPerPixel(*m_surface);
        return LookDifferent(uint32_t(pixel[2]) << 16 | uint32_t(pixel[1]) << 8 | pixel[0], from);
    }

private:
    BitmapSurface* const m_surface;
    const uint8_t* m_first = nullptr;
    int m_rowStep = 0;
};

// With all that is hit of it: clear or elsewhere, it may be larger than what shows.
IntRect ReachOf(CorePlayer& player, SObject& thing)
{
    IntRect reach = thing.GetStageBounds();
    reach.UnionWith(thing.GetStageBounds(Strokes::without));
    if (SObject* const area = player.FindHitArea(thing))
        reach.UnionWith(area->GetStageBounds());
    if (!reach.IsEmpty())
        reach.Inflate(1); // pixels that it only touches
    return reach;
}

// What a look leaves out. The next frame shows it again, also when memory runs out meanwhile. The others need a mark of
// their own: a picture of the thing (a shadow has one, too) stays as it is while only the thing changes.
class ShownAgain : AbortableLock {
public:
    ShownAgain(SObject& thing, const TracedList<SObject>& others)
        : m_thing(thing)
        , m_others(others)
    {
        Lock();
    }
    ~ShownAgain() override { Unlock(); }

private:
    void Enter() override { }
    void Leave() override
    {
        MarkChanged(m_thing, SObject::kChanged);
        for (int i = 0; i < m_others.Count(); i++)
            MarkChanged(*m_others.At(i), SObject::kChanged);
    }

    SObject& m_thing;
    const TracedList<SObject>& m_others;
};

constexpr uint64_t kMostMs = 500; // a guest could else hold each click by what takes long to paint

// What the page shows in a part of the window, and how much of that is left to see.
class PagesPart {
public:
    void Look(const Picture& page, const Picture& seen, const IntRect& part)
    {
        for (int y = part.ymin; y < part.ymax; y++) {
            for (int x = part.xmin + 1; x < part.xmax; x++) {
                const uint32_t own = page.At(x, y), beside = page.At(x - 1, y);
                const bool isSame = !LookDifferent(own, seen.At(x, y));
                m_isChanged |= !isSame;
                if (!LookDifferent(own, beside))
                    continue;
                m_edges++;
                m_edgesLeft += isSame && !LookDifferent(beside, seen.At(x - 1, y));
            }
        }
    }
    bool ShowsSomething() const { return m_edges > 0; }
    bool IsLeft() const { return m_edgesLeft * 2 >= m_edges; }
    bool IsChanged() const { return m_isChanged; }

private:
    int m_edges = 0; // pixels that look different than the one before: of words, lines and pictures
    int m_edgesLeft = 0;
    bool m_isChanged = false;
};

} // namespace

SeenParts::SeenParts(DisplayContext& display, SObject& thing, const TracedList<SObject>& others, const IntRect* within)
{
    CorePlayer& player = *CorePlayer::Of(&thing);
    IntRect window = { 0, display.stageWidth, 0, display.stageHeight };
    display.stageHost->GetViewRect(window);
    IntRect part;
    part.Intersect(ReachOf(player, thing), window);
    if (within)
        part.Intersect(IntRect(part), *within);
    if (part.IsEmpty() || part.Width() <= 0 || part.Height() <= 0 || player.frameLock.IsBusy())
        return;
    PaintBreak::Begin(0, kMostMs);
    const ShownAgain again(thing, others);
    LeftOut left;
    for (int i = 0; i < others.Count(); i++) {
        left.Add(*others.At(i));
        MarkChanged(*others.At(i), SObject::kChanged);
    }
    const Picture with(display, part);
    left.Add(thing);
    MarkChanged(thing, SObject::kChanged);
    const Picture without(display, part);
    m_isGivenUp = PaintBreak::End();
    if (m_isGivenUp)
        return;
    m_bounds = part;
    const ShownPixels shown(display.surface, part);
    for (int y = 0; y < part.Height(); y++) {
        for (int x = 0; x < part.Width(); x++) {
            const uint32_t below = without.At(x, y);
            if (!LookDifferent(with.At(x, y), below))
                continue;
            if (shown.Differs(x, y, below)) {
                m_inRows[y * kCells / part.Height()]++;
                m_inColumns[x * kCells / part.Width()]++;
            } else {
                m_areToCome = true;
            }
        }
    }
}

bool SeenParts::AreAnywhere() const
{
    return std::ranges::any_of(m_inRows, [](int pixels) { return pixels > 0; });
}

bool SeenParts::AreWithin(int reach, IntPoint pixel) const
{
    if (!m_bounds.ContainsPoint(pixel))
        return false;
    const int shorterSide = std::min(m_bounds.Width(), m_bounds.Height());
    const auto showEnough = [&](const int(&cells)[kCells], int at, int size) {
        const int cell = std::min(at * kCells / size, kCells - 1);
        const int first = std::max(cell - reach, 0), last = std::min(cell + reach, kCells - 1);
        const int pixels = std::accumulate(cells + first, cells + last + 1, 0);
        return pixels > 0 && pixels >= shorterSide * reach / kCells;
    };
    return showEnough(m_inRows, pixel.y - m_bounds.ymin, m_bounds.Height())
        && showEnough(m_inColumns, pixel.x - m_bounds.xmin, m_bounds.Width());
}

// A tinted copy of a password leaves the form around it as it is, and so do words beside it. Who shows a chat over a
// login hides that.
bool IsFormSeenAround(DisplayContext& display, SObject& field, SObject& cover, const TracedList<SObject>& guests)
{
    constexpr int kNear = 60, kFrame = 3; // pixels of the stage
    const auto inWindow = [&](int pixels) { return RoundToInt(MatrixGetD(display.viewMatrix) * 20 * pixels); };
    IntRect hole, window = { 0, display.stageWidth, 0, display.stageHeight }, part;
    display.stageHost->GetViewRect(window);
    hole.Intersect(field.GetStageBounds(), cover.GetStageBounds());
    hole.IntersectWith(window); // else its edges may lie anywhere
    if (hole.IsEmpty() || CorePlayer::Of(&field)->frameLock.IsBusy())
        return false;
    const TracedList<SObject> nothingElse;
    if (SeenParts(display, field, nothingElse, &hole).AreAnywhere()) // the cover is clear
        return true;
    const int near = inWindow(kNear), frame = inWindow(kFrame);
    part.Intersect({ hole.xmin, hole.xmax, hole.ymin - near, hole.ymax + near }, window);
    if (part.IsEmpty() || part.Width() <= 0 || part.Height() <= 0)
        return false;
    PaintBreak::Begin(0, kMostMs);
    const ShownAgain again(field, guests);
    const Picture seen(display, part);
    LeftOut left;
    for (int i = 0; i < guests.Count(); i++) {
        left.Add(*guests.At(i));
        MarkChanged(*guests.At(i), SObject::kChanged);
    }
    const Picture page(display, part);
    if (PaintBreak::End())
        return true;
    hole.IntersectWith(part);
    hole.Offset(-part.xmin, -part.ymin);
    PagesPart above, below;
    above.Look(page, seen, { 0, part.Width(), 0, hole.ymin - frame });
    below.Look(page, seen, { 0, part.Width(), hole.ymax + frame, part.Height() });
    if (above.ShowsSomething() || below.ShowsSomething())
        return above.IsLeft() && below.IsLeft();
    return !above.IsChanged() && !below.IsChanged();
}
