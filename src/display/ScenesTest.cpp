// Whatever a scene is made of, people must be able to click what they see, scripts must find things where people see
// them, and all that in windows of any size.

#include "display/DisplaySurface.h"
#include "display/Node3DRecord.h"
#include "display/ShownMovie.h"
#include "display/node/SubtreeWalk.h"
#include "memory/Instead.h"
#include "player/StagePoints.h"
#include "player/VmHostHooks.h"
#include "player/input/PlayerInput.h"
#include "tools/moviemaker/FilterMaker.h"
#include "tools/testkit/PictureTest.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace {

constexpr int kClips = 9;
constexpr int kHalf = 300; // of a clip's side, in twips

// Two clips differ by at least 0x50 in red or green, far more than the 2 that ClipOf forgives, and
// the blue of 0x30 keeps them apart from the white background. Clip 5 has remainder 2 and quotient
// 1: 0xe00000 + 0x5000 + 0x30 = 0xe05030.
uint32_t ColorOf(int clip)
{
    return uint32_t(clip % 3) * 0x700000 + uint32_t(clip / 3) * 0x5000 + 0x30;
}

SmallMovie MakeMovie()
{
    // A square is placed at minus half its size, so the clip's origin is its centre and its own
    // coordinates stay within kHalf, which the tests rely on. Scene looks for clip i at depth i +
    // 1.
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
    // The same seed must give the same scene in each window. Random numbers are used up in order,
    // so one draw more or less changes all that follows, and the seeds in kRare would lose their
    // meaning.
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
        // Must be known before Furnish, which reads it to choose how children are linked.
        m_byDepth = Chance(50);
        for (SObject* clip : clips)
            Furnish(*clip);
        for (SObject* clip : clips) {
            // Clip depths count in depths, so only scenes linked by depth get them. A clip at
            // depth 3 gets 4 to 8, and masks its siblings above it up to there.
            if (m_byDepth && Chance(30) && !clip->props->maskLink)
                clip->SetClipDepth(uint16_t(clip->depth + Between(1, 5)));
        }
        // Masks come last because MayMask looks at filters and ancestors, which Furnish still
        // changes for later clips.
        for (SObject* clip : clips) {
            SObject& mask = *clips[Below(kClips)];
            if (Chance(25) && MayMask(*clip, mask))
                clip->SetMask(&mask);
        }
    }
    // The host is a member and goes away with the scene, while the movie lives on a little longer;
    // so the movie must let go of it here.
    ~Scene()
    {
        for (SObject* clip : clips)
            clip->SetScriptObject(nullptr);
        m_movie->vmHost = nullptr;
    }

    int Below(int limit) { return int(m_random() % uint32_t(limit)); }
    int Between(int from, int to) { return from + Below(to - from + 1); }
    bool Chance(int percent) { return Below(100) < percent; }

    void MoveOne()
    {
        SObject& clip = *clips[Below(kClips)];
        const IntPoint place = clip.GetPosition();
        clip.SetPosition({ place.x + Between(-20, 20) * 10, place.y + Between(-20, 20) * 10 });
    }

    // Which clip is seen at a pixel of the stage, or one of these.
    static constexpr int kNone = -1, kUnsure = -2; // close to an edge, or something else is seen
    int SeenAt(int x, int y) const
    {
        // The 5 by 5 pixels around the place must all show the same, from i = 0 at (-2, -2) to i =
        // 24 at (2, 2). A block that sticks out of the picture is unsure.
        constexpr int kNear = 2;
        const int seen = ClipOf(m_movie.picture.At(x, y));
        for (int i = 0; i < 25; i++) {
            const int column = x + i % 5 - kNear, row = y + i / 5 - kNear;
            if (column < 0 || row < 0 || column >= SmallMovie::kWidth || row >= SmallMovie::kHeight
                || ClipOf(m_movie.picture.At(column, row)) != seen)
                return kUnsure;
        }
        return seen;
    }
    int IndexOf(const SObject* node) const { return int(std::find(clips, clips + kClips, node) - clips); }

    SObject* clips[kClips];

private:
    static int ClipOf(uint32_t color)
    {
        const auto isNear = [color](uint32_t other) {
            const auto isChannelNear
                = [&](int shift) { return std::abs(int(color >> shift & 255) - int(other >> shift & 255)) <= 2; };
            return isChannelNear(0) && isChannelNear(8) && isChannelNear(16);
        };
        for (int i = 0; i < kClips; i++) {
            if (isNear(ColorOf(i)))
                return i;
        }
        return isNear(0xffffff) ? kNone : kUnsure;
    }

    // The alpha of a shadow would mask as well, and nobody can click shadows.
    static bool MayMask(SObject& clip, SObject& mask)
    {
        // The walk starts at the mask itself and ends at null only if no node in its subtree has a
        // filter. Neither of the two may contain the other.
        const SObject* node = &mask;
        while (node && !(node->PeekDisplaySurface() && node->PeekDisplaySurface()->filters.first))
            node = NextInSubtree(const_cast<SObject*>(node), &mask);
        return !node && !clip.HasAncestor(&mask) && !mask.HasAncestor(&clip);
    }

    void Furnish(SObject& clip)
    {
        // Without the check for ancestors a clip could end up below its own descendant, in a loop
        // cut off from the stage.
        SObject& other = *clips[Below(kClips)];
        const bool isNested = Chance(50) && !other.HasAncestor(&clip);
        if (isNested) {
            clip.parent->UnlinkChild(&clip);
            if (m_byDepth)
                other.LinkChildByDepth(&clip);
            else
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
            // Rotations turn around the origin, so the clip is moved there first and back
            // afterwards; otherwise it would swing away from its place. This order matters, and tx
            // and ty must be final by now.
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
        // The square reaches from -15 to 15 pixels, and some of it stays inside the rectangle:
        // with the farthest start, 10, there are still 5 pixels left.
        if (Chance(20)) {
            CacheParams& params = clip.EnsureCacheSurface().current;
            params.flags |= CacheParams::kScrollRect;
            params.scrollX = Between(-15, 10) * 20;
            params.scrollY = Between(-15, 10) * 20;
            params.scrollWidth = Between(10, 30) * 20;
            params.scrollHeight = Between(10, 30) * 20;
        }
        // The matrices and the scroll rectangle were written directly, past any setter, so the
        // change must be announced here.
        clip.SetDirty(SObject::kChanged);
    }

    bool m_byDepth = false;
    ShownMovie& m_movie;
    VmHostHooks m_host;
    std::mt19937 m_random;
};

// The default window must stay first: AreFoundWhereTheyAreSeen starts its table there and compares
// each later window with the one before.
constexpr TestWindow kWindows[] = { {}, { 1.5, 20 }, { 2.5, 7 } };

// Shows each scene in each window.
template <class Test> void ForEachScene(Test test)
{
    constexpr uint32_t kScenes = 15;
    // What stands out of a plane that isn't seen; the edge of a scroll rectangle, and of one in a mask.
    constexpr uint32_t kRare[] = { 682, 1301, 1466 };
    std::vector<uint32_t> seeds(std::begin(kRare), std::end(kRare));
    for (uint32_t seed = 0; seed < kScenes; seed++)
        seeds.push_back(seed);
    SmallMovie file = MakeMovie();
    for (const uint32_t seed : seeds) {
        // Checked between scenes only, so a scene that fails is still shown in its remaining
        // windows, which tells whether the size matters.
        if (testing::Test::HasFailure())
            return;
        for (const TestWindow& window : kWindows) {
            SCOPED_TRACE(testing::Message() << "scene " << seed << " in a window " << window.zoom << " times as large");
            const Instead<TestWindow> current(TestWindow::Current(), window);
            ShownMovie movie(file);
            Scene scene(movie, seed);
            movie.Update();
            test(movie, scene);
        }
    }
}

IntPoint ToStage(const ShownMovie& movie, IntPoint pixel)
{
    return movie.Display().ToStage(pixel);
}

TEST(Scenes, AreFoundWhereTheyAreSeen)
{
    int seenBefore[SmallMovie::kWidth][SmallMovie::kHeight] = {};
    int flat = 0, inSpace = 0;
    ForEachScene([&](ShownMovie& movie, Scene& scene) {
        for (int i = 0; i < 300; i++) {
            // 7 shares no factor with 118, nor 13 with 88, so the 300 places all differ: i = 20
            // gives 1 + 140 % 118 = 23 and 1 + 260 % 88 = 85.
            const int x = 1 + i * 7 % 118, y = 1 + i * 13 % 88;
            SCOPED_TRACE(testing::Message() << "at " << x << ", " << y);
            const int seen = scene.SeenAt(x, y);
            int& before = seenBefore[x][y];
            if (!TestWindow::Current().IsAsStage() && seen != Scene::kUnsure && before != Scene::kUnsure) {
                EXPECT_EQ(seen, before);
            }
            before = seen;
            if (seen == Scene::kUnsure)
                continue;
            SObject* const hit = movie.Hit(x, y);
            if (seen == Scene::kNone) {
                EXPECT_EQ(scene.IndexOf(hit), kClips);
                continue;
            }
            SObject* const clip = scene.clips[seen];
            (clip->HasPerspective() ? inSpace : flat)++;
            EXPECT_EQ(scene.IndexOf(hit), seen);
            EXPECT_TRUE(movie.Covers(clip, x, y));
            // The bounds are checked before GlobalToLocal, which overwrites the place with the
            // clip's own coordinates. Both checks leave room for one pixel, 20 twips.
            IntPoint place = ToStage(movie, TestWindow::Current().PixelOf(x, y));
            IntRect bounds = clip->GetBoundsOnStage();
            bounds.Inflate(20);
            EXPECT_TRUE(bounds.ContainsPoint(place));
            GlobalToLocal(clip, place);
            EXPECT_LE(std::max(std::abs(place.x), std::abs(place.y)), kHalf + 20);
        }
    });
    // Scenes in which hardly a clip can be seen would pass without checking much, so enough places
    // of both sorts must have counted.
    EXPECT_GT(flat, 300);
    EXPECT_GT(inSpace, 300);
}

TEST(Scenes, StayUnderTheMouseThatDragsThem)
{
    ForEachScene([](ShownMovie& movie, Scene& scene) {
        PlayerInput& input = movie->input;
        for (int i = 0; i < 10; i++) {
            const int x = 10 + scene.Below(100), y = 10 + scene.Below(70);
            const int seen = scene.SeenAt(x, y);
            if (seen < 0)
                continue;
            const IntPoint from = TestWindow::Current().PixelOf(x, y);
            const IntPoint to = TestWindow::Current().PixelOf(x + scene.Between(-9, 9), y + scene.Between(-9, 9));
            SObject* const clip = scene.clips[seen];
            // Both become coordinates of the clip, the first before the drag and the second after
            // it. If the clip follows the mouse they are the same point of it, give or take 40
            // twips.
            IntPoint taken = ToStage(movie, from), held = ToStage(movie, to);
            GlobalToLocal(clip, taken);
            input.mousePosition = from;
            input.StartDrag(ScriptThread::Of(clip), false, false, 0, 0, 0, 0);
            input.UpdateDrag(to.x, to.y);
            input.StopDrag();
            movie.Update();
            GlobalToLocal(clip, held);
            EXPECT_NEAR(held.x, taken.x, 40) << seen << " at " << x << ", " << y;
            EXPECT_NEAR(held.y, taken.y, 40) << seen << " at " << x << ", " << y;
        }
    });
}

TEST(Scenes, LeaveNothingBehindWhereTheyHaveMoved)
{
    ForEachScene([](ShownMovie& movie, Scene& scene) {
        for (int i = 0; i < 5; i++) {
            scene.MoveOne();
            movie.Update();
            // This is the picture as the update after a move left it. The next one is drawn with
            // the whole stage invalidated, so a difference means that the update redrew too
            // little.
            const auto kept = Picture::FromSurface(movie.picture).pixels;
            movie.Display().InvalidateStage();
            movie.Update();
            ASSERT_TRUE(kept == Picture::FromSurface(movie.picture).pixels) << "step " << i;
        }
    });
}

} // namespace
