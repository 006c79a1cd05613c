#include "raster/BitmapSurface.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

class MemorySurface : public BitmapSurface {
public:
    MemorySurface(int width, int height, int format, bool bottomUp = false)
        : BitmapSurface(nullptr, nullptr, width, height, format, 0)
        , pixels(size_t(width) * height * 4 + 64)
        , m_bottomUp(bottomUp)
    {
        std::fill(pixels.begin(), pixels.end(), 0xee);
    }
    bool IsValid() const override { return true; }
    bool IsBottomUp() const override { return m_bottomUp; }

    uint32_t PixelAt(int x, int y) const
    {
        const int row = m_bottomUp ? GetHeight() - 1 - y : y;
        return reinterpret_cast<const uint32_t*>(pixels.data())[row * GetWidth() + x];
    }

    std::vector<uint8_t> pixels;
    std::vector<int> flushes;
    bool canMap = true;

protected:
    bool MapBits() override
    {
        m_bits = pixels.data();
        m_rowBytes = GetWidth() * 4;
        return canMap;
    }
    void FlushBits(int flag) override { flushes.push_back(flag); }

private:
    bool m_bottomUp;
};

} // namespace

TEST(BitmapSurface, LocksNest)
{
    MemorySurface surface(20, 10, kSurfaceArgb32);
    const IntRect outside = { 20, 30, 0, 5 };
    EXPECT_FALSE(surface.Lock(&outside));
    EXPECT_EQ(surface.GetLockCount(), 0);
    EXPECT_EQ(surface.GetLockedBits(), nullptr);

    const IntRect partly = { -5, 7, 3, 100 };
    const IntRect other = { 0, 1, 0, 1 };
    EXPECT_TRUE(surface.Lock(&partly));
    EXPECT_TRUE(surface.Lock(&other));
    EXPECT_EQ(surface.GetLockedRect(), (IntRect { 0, 7, 3, 10 }));
    surface.Unlock(1);
    EXPECT_TRUE(surface.flushes.empty());
    surface.Unlock(2);
    EXPECT_EQ(surface.flushes, std::vector<int> { 2 });

    surface.canMap = false;
    EXPECT_FALSE(surface.Lock());
    EXPECT_EQ(surface.GetLockCount(), 0);
}

TEST(BitmapSurface, FillsAndClearsRowsEitherWayUp)
{
    for (const bool bottomUp : { false, true }) {
        MemorySurface surface(8, 6, kSurfaceArgb32, bottomUp);
        EXPECT_TRUE(SurfaceFillRect(&surface, { 2, 100, -4, 3 }, 0x11223344));
        surface.ClearRect({ 4, 6, 1, 5 });
        for (int y = 0; y < 6; y++) {
            for (int x = 0; x < 8; x++) {
                const bool cleared = x >= 4 && x < 6 && y >= 1 && y < 5;
                const uint32_t expected = cleared ? 0 : x >= 2 && y < 3 ? 0x11223344 : 0xeeeeeeee;
                ASSERT_EQ(surface.PixelAt(x, y), expected) << x << "," << y;
            }
        }
        EXPECT_EQ(surface.GetLockCount(), 0);
    }
    MemorySurface narrow(8, 6, kSurfaceBgr24);
    EXPECT_FALSE(SurfaceFillRect(&narrow, { 0, 8, 0, 6 }, 0));
    EXPECT_TRUE(SurfaceFillRect(&narrow, { 9, 12, 0, 6 }, 0)); // nothing to do
}

TEST(BitmapSurface, AViewShowsPartOfItsParent)
{
    for (const bool bottomUp : { false, true }) {
        MemorySurface parent(30, 20, kSurfaceArgb32, bottomUp);
        const IntRect part = { 10, 20, 5, 15 };
        {
            SubSurfaceView view(parent, &part);
            EXPECT_EQ(parent.GetLockCount(), 1);
            EXPECT_EQ(view.GetWidth(), 10);
            EXPECT_FALSE(view.IsBottomUp());
            EXPECT_TRUE(SurfaceFillRect(&view, { 0, 1, 0, 2 }, 7));
        }
        EXPECT_EQ(parent.GetLockCount(), 0);
        EXPECT_EQ(parent.PixelAt(10, 5), 7u);
        EXPECT_EQ(parent.PixelAt(10, 6), 7u);
        EXPECT_EQ(parent.PixelAt(10, 7), 0xeeeeeeeeu);
        const IntRect beyond = { 25, 35, 0, 5 };
        SubSurfaceView outside(parent, &beyond);
        EXPECT_FALSE(outside.Lock());
    }
}
