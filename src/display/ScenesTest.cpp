// Whatever a scene is made of, people must be able to click what they see, scripts must find things where people see
// them, and all that in windows of any size.

#include "display/DisplaySurface.h"
#include "display/Node3DRecord.h"
#include "display/OutlineAccess.h"
#include "display/ShownMovie.h"
#include "display/node/SubtreeWalk.h"
#include "player/StagePoints.h"
#include "player/input/PlayerInput.h"
#include "tools/moviemaker/FilterMaker.h"
#include "tools/testkit/PictureTest.h"

#include <gtest/gtest.h>
#include <random>

namespace {

constexpr int kClips = 9;
constexpr int kHalf = 300; // of a clip's side, in twips

uint32_t ColorOf(int clip)
{
    return uint32_t(clip % 3) * 0x700000 + uint32_t(clip / 3) * 0x5000 + 0x30;
}

SmallMovie MakeMovie()
{
    SmallMovie movie;
    movie.Background(0xffffff);
    for (int i = 0; i < kClips; i++) {
        TimelineMaker clip(10);
        clip.Place(movie.Square(2 * kHalf, ColorOf(i)), 1, -kHalf, -kHalf).ShowFrame();
        movie.Place(movie.Sprite(clip), i + 1);
    }
    movie.ShowFrame();
    return movie;
}

// Clips that know the mouse as those of scripts do, in any tree, with anything that scripts may do to them.
class Scene {
public:
    explicit Scene(ShownMovie& movie, uint32_t seed)
        : m_movie(movie)
        , m_random(seed)
    {
        movie->vmHost = &m_host;
        for (int i = 0; i < kClips; i++) {
            clips[i] = movie.Child(i + 1);
            auto* object = new (movie->collector, kGCZeroFill | kGCPointers | kGCFinalize) CountedGCObject;
            clips[i]->SetScriptObject(reinterpret_cast<VMObject*>(object));
            clips[i]->flags |= SObject::kSl3Movie;
        }
        for (SObject* clip : clips)
            Furnish(*clip);
        for (SObject* clip : clips) {
            SObject& mask = *clips[Below(kClips)];
            if (Chance(25) && MayMask(*clip, mask))
                clip->SetMask(&mask);
        }
    }
    ~Scene()
    {
        for (SObject* clip : clips)
            clip->SetScriptObject(nullptr);
        m_movie->vmHost = nullptr;
    }

    int Below(int limit) { return int(m_random() % uint32_t(limit)); }
    int Between(int from, int to) { return from + Below(to - from + 1); }
    bool Chance(int percent) { return Below(100) < percent; }

    int MoveOne()
    {
        const int index = Below(kClips);
        SObject& clip = *clips[index];
        const IntPoint place = clip.GetPosition();
        clip.SetPosition({ place.x + Between(-20, 20) * 10, place.y + Between(-20, 20) * 10 });
        return index;
    }

    SObject* clips[kClips];

private:
    // The alpha of a shadow would mask as well, and nobody can click shadows.
    static bool MayMask(SObject& clip, SObject& mask)
    {
        const SObject* node = &mask;
        while (node && !(node->PeekDisplaySurface() && node->PeekDisplaySurface()->filters.first))
            node = NextInSubtree(const_cast<SObject*>(node), &mask);
        return !node && !clip.HasAncestor(&mask) && !mask.HasAncestor(&clip);
    }

    void Furnish(SObject& clip)
    {
        SObject& other = *clips[Below(kClips)];
        const bool isNested = Chance(50) && !other.HasAncestor(&clip);
        if (isNested) {
            clip.parent->UnlinkChild(&clip);
            other.LinkChild(&clip, nullptr);
        }
        const int range = isNested ? 15 : 45;
        clip.matrix.tx = isNested ? Between(-range, range) * 20 : Between(15, 105) * 20;
        clip.matrix.ty = isNested ? Between(-range, range) * 20 : Between(15, 75) * 20;
        if (Chance(30))
            clip.SetScaleOrRotation(SObject::kRotation, Below(360));
        if (Chance(30))
            clip.SetScaleOrRotation(SObject::kXScale, Between(50, 200));
        if (Chance(45)) {
            const IntPoint place = { clip.matrix.tx, clip.matrix.ty };
            clip.Enable3D();
            Matrix3DData& matrix = clip.PeekDisplaySurface()->record3D->matrix;
            matrix.MakeTranslation(float(-place.x), float(-place.y), 0, false);
            for (const int axis : { 0, 1, 2 })
                matrix.MakeAxisRotation(axis, float(Between(-12, 12)) / 10, false);
            matrix.MakeTranslation(float(place.x), float(place.y), float(Between(-20, 20) * 20), false);
        }
        if (Chance(20))
            clip.SetCacheAsBitmap(true);
        if (Chance(20)) {
            static const Bytes s_shadow = FilterMaker().Shadow({}).Finish();
            clip.EnsureCacheSurface().SetPlacedFilters(s_shadow.data(), int(s_shadow.size()));
        }
        if (Chance(20)) {
            CacheParams& params = clip.EnsureCacheSurface().current;
            params.flags |= CacheParams::kScrollRect;
            params.scrollX = Between(-15, 10) * 20;
            params.scrollY = Between(-15, 10) * 20;
            params.scrollWidth = Between(10, 30) * 20;
            params.scrollHeight = Between(10, 30) * 20;
        }
        clip.SetDirty(SObject::kChanged);
    }

    ShownMovie& m_movie;
    VmHostHooks m_host;
    std::mt19937 m_random;
};

constexpr TestWindow kWindows[] = { {}, { 1.5, 20 }, { 2.5, 7 } };
constexpr IntRect kStage = { 0, SmallMovie::kWidth, 0, SmallMovie::kHeight };

class Window {
public:
    Window(ShownMovie& movie, const TestWindow& window)
        : m_movie(movie)
        , m_size(window.Around(kStage))
        , m_picture(m_size.xmax, m_size.ymax, kSurfaceRgb32)
    {
        movie.surfaces.window = window;
        movie.Display().RecalcStageLayout(DisplayContext::kLayoutSize);
    }

    void Paint()
    {
        IntRect dirty[DirtyRectList::kMaxRects];
        const int count = m_movie.Display().CollectDirtyRects(dirty);
        m_movie.Display().ClearDirtyList();
        for (int i = 0; i < count; i++)
            m_movie.Display().DrawRegion(&m_picture, dirty[i].xmin, dirty[i].ymin, dirty[i].Width(), dirty[i].Height());
    }
    void PaintAnew()
    {
        m_movie.Display().InvalidateStage();
        Paint();
    }

    // Which clip is seen there: -1 none, -2 when an edge is near or something else is seen.
    int ClipAt(IntPoint pixel) const
    {
        constexpr int kNear = 2;
        int found = -3;
        for (int y = pixel.y - kNear; y <= pixel.y + kNear; y++) {
            for (int x = pixel.x - kNear; x <= pixel.x + kNear; x++) {
                if (x < 0 || y < 0 || x >= m_size.xmax || y >= m_size.ymax)
                    return -2;
                const int clip = ClipOf(m_picture.At(x, y) & 0xffffff);
                if (clip == -2 || (found != -3 && clip != found))
                    return -2;
                found = clip;
            }
        }
        return found;
    }
    const MemorySurface& Picture() const { return m_picture; }
    MemorySurface& Picture() { return m_picture; }

private:
    static int ClipOf(uint32_t color)
    {
        if (color == 0xffffff)
            return -1;
        for (int i = 0; i < kClips; i++) {
            const auto isNear
                = [&](int shift) { return std::abs(int(color >> shift & 255) - int(ColorOf(i) >> shift & 255)) <= 2; };
            if (isNear(0) && isNear(8) && isNear(16))
                return i;
        }
        return -2;
    }

    ShownMovie& m_movie;
    const IntRect m_size;
    MemorySurface m_picture;
};

bool IsHit(ShownMovie& movie, SObject& clip, IntPoint pixel)
{
    IntPoint point = { pixel.x * 4 + 2, pixel.y * 4 + 2 };
    const IntPoint onDevice = point;
    DrawTransform parent;
    return clip.GetParentTransform(parent, &point)
        && HitTestOutlines(clip, parent, point, onDevice, false, nullptr, nullptr);
}

std::string Difference(const Picture& kept, const Picture& anew)
{
    int count = 0;
    std::string first;
    for (size_t i = 0; i < kept.pixels.size(); i++) {
        if (kept.pixels[i] == anew.pixels[i] || count++)
            continue;
        char text[80];
        snprintf(text, sizeof text, "%d,%d is %08x in place of %08x", int(i) % kept.width, int(i) / kept.width,
            kept.pixels[i], anew.pixels[i]);
        first = text;
    }
    return count ? std::to_string(count) + " pixels: " + first : "";
}

TEST(Scenes, AreClickedWhereTheyAreSeen)
{
    SmallMovie file = MakeMovie();
    constexpr uint32_t kScenes = 15;
    int seen[3] = {};
    for (uint32_t seed = 0; seed < kScenes && !HasFailure(); seed++) {
        SCOPED_TRACE(testing::Message() << "scene " << seed);
        ShownMovie movie(file);
        Scene scene(movie, seed);
        int before[SmallMovie::kWidth][SmallMovie::kHeight];
        for (const TestWindow& size : kWindows) {
            SCOPED_TRACE(testing::Message() << "zoom " << size.zoom);
            Window window(movie, size);
            window.PaintAnew();
            for (int i = 0; i < 300; i++) {
                const IntPoint stage = { 1 + i * 7 % 118, 1 + i * 13 % 88 };
                const IntPoint pixel = size.PixelOf(stage.x, stage.y);
                const int clip = window.ClipAt(pixel);
                int& other = before[stage.x][stage.y];
                if (size.zoom > 1 && clip != -2 && other != -2) {
                    EXPECT_EQ(clip, other) << "seen at " << stage.x << "," << stage.y;
                }
                other = clip;
                if (clip == -2)
                    continue;
                SObject* const node = clip < 0 ? nullptr : scene.clips[clip];
                seen[clip < 0 ? 0 : node->HasPerspective() ? 1 : 2]++;
                SObject* const hit = movie.Hit(pixel.x, pixel.y);
                int found = -1;
                for (int n = 0; n < kClips; n++)
                    found = scene.clips[n] == hit ? n : found;
                EXPECT_EQ(found, clip) << "clicked at " << stage.x << "," << stage.y;
                if (!node)
                    continue;
                EXPECT_TRUE(IsHit(movie, *node, pixel)) << clip << " at " << stage.x << "," << stage.y;
                const IntPoint place = movie.Display().ToStage(pixel);
                IntRect bounds = node->GetBoundsOnStage(false);
                bounds.Inflate(30);
                EXPECT_TRUE(bounds.ContainsPoint(place)) << clip << " at " << stage.x << "," << stage.y;
                IntPoint own = place;
                GlobalToLocal(node, own);
                EXPECT_LE(std::max(std::abs(own.x), std::abs(own.y)), kHalf + 20)
                    << clip << " at " << stage.x << "," << stage.y;
            }
        }
        for (const TestWindow& size : kWindows) {
            SCOPED_TRACE(testing::Message() << "zoom " << size.zoom);
            Window window(movie, size);
            window.PaintAnew();
            for (int i = 0; i < 3; i++) {
                const int moved = scene.MoveOne();
                window.Paint();
                const Picture kept = Picture::FromSurface(window.Picture());
                window.PaintAnew();
                EXPECT_EQ(Difference(kept, Picture::FromSurface(window.Picture())), "") << "moved " << moved;
            }
        }
    }
    for (const int count : seen)
        EXPECT_GT(count, 100);
}

} // namespace
