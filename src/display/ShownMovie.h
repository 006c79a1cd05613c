#pragma once

#include "display/OutlineAccess.h"
#include "tools/moviemaker/MovieMaker.h"
#include "tools/testkit/MemorySurface.h"
#include "tools/testkit/TestPlayer.h"
#include "tools/testkit/TestSurfaces.h"

// A movie of 120 x 90 pixels on a stage of that size.
class SmallMovie : public MovieMaker {
public:
    static constexpr int kWidth = 120;
    static constexpr int kHeight = 90;
    static constexpr IntPoint kSize = { kWidth, kHeight };

    explicit SmallMovie(int swfVersion = 10)
        : MovieMaker(swfVersion, kWidth, kHeight)
    {
    }
};

// What a window shows, by the pixels of its stage.
class ShownPicture : public MemorySurface {
public:
    explicit ShownPicture(const IntRect& window)
        : MemorySurface(window.Width(), window.Height(), kSurfaceRgb32)
    {
    }
    uint32_t At(int x, int y) const
    {
        const IntPoint pixel = TestWindow::Current().PixelOf(x, y);
        return MemorySurface::At(pixel.x, pixel.y);
    }
};

// Plays and paints it.
class ShownMovie : public TestPlayer {
public:
    explicit ShownMovie(MovieMaker& movie, int frames = 1, IntPoint size = SmallMovie::kSize)
        : picture(TestWindow::Current().Around({ 0, size.x, 0, size.y }))
        , surfaces(player)
    {
        Load(movie.Finish());
        Display().stageWidth = picture.GetWidth();
        Display().stageHeight = picture.GetHeight();
        Display().RecalcStageLayout(DisplayContext::kLayoutSize);
        RunFrames(frames);
        Display().InvalidateStage();
        Update();
    }

    DisplayContext& Display() const { return *player->mainDisplay; }
    SObject* Root() const { return player->RootMovie()->node; }
    SObject* Child(int depth) const { return Root()->FindChildByDepth(depth); }

    // Paints what changed, and answers the areas: "xmin,ymin-xmax,ymax" for each, in pixels of the stage.
    std::string Update() { return Update(Display(), picture); }
    static std::string Update(DisplayContext& display, BitmapSurface& picture)
    {
        std::string out;
        for (const IntRect& area : display.DrawPendingInvalid(&picture))
            out += (out.empty() ? "" : " ") + Text(TestWindow::Current().ToStage(area));
        return out;
    }

    // The node that a click on the pixel means, searched anew.
    SObject* Hit(int x, int y, int kind = 0) const
    {
        Display().ResetMouseHitCache();
        return Display().HitTestAtPoint(TestWindow::Current().PixelOf(x, y), kind);
    }
    // Whether the subtree covers the middle of a pixel, whatever else lies there.
    bool Covers(SObject* node, int x, int y, TracedList<SObject>* hits = nullptr) const
    {
        const IntPoint pixel = TestWindow::Current().PixelOf(x, y);
        const int unit = Display().pixelScale;
        const IntPoint onDevice = { pixel.x * unit + unit / 2, pixel.y * unit + unit / 2 };
        IntPoint point = onDevice;
        DrawTransform outer;
        return node->GetParentTransform(outer, &point)
            && HitTestOutlines(*node, outer, point, onDevice, true, hits, nullptr);
    }

    static std::string Text(const IntRect& r)
    {
        if (r.IsEmpty())
            return "empty";
        return std::to_string(r.xmin) + "," + std::to_string(r.ymin) + "-" + std::to_string(r.xmax) + ","
            + std::to_string(r.ymax);
    }

    ShownPicture picture;
    TestSurfaces surfaces;
};
