/*
 * Sets up single triangles and counts the pixels that their rows cover. The fixture holds the
 * state, the processor and a batch. CoveredPixels turns pixels into clip positions and adds up the
 * rows of the batch's first record, which is overwritten each time. The last test makes its own
 * vertices, as its clip flags must fit the corners.
 */
#include "swgen3d/SetupProcessor.h"

#include "tools/testkit/HeapTest.h"

#include <memory>

// A base and not a member: bases are made in the order of their list, so the state exists before
// SetupProcessor takes its reference.
struct SetupState {
    std::unique_ptr<RenderState, void (*)(void*)> memory { new (FixedAlloc(sizeof(RenderState))) RenderState,
        FixedFree };
    RenderState& state = *memory;
};

// Positions are given in pixels of a picture of 16 x 16.
class Setups : public HeapTest, protected SetupState, protected SetupProcessor {
protected:
    Setups()
        : SetupProcessor(state)
    {
        state.cullMode = CullMode::kNone;
        state.scaleX = 128;
        state.scaleY = -128;
        SetViewport(128, -128, 128, 128);
        EXPECT_TRUE(UpdateSetupRoutine());
        batch.Reserve();
        record = batch.Records();
    }

    int CoveredPixels(std::initializer_list<std::pair<float, float>> corners, uint32_t flags = kFinite)
    {
        ProcessedVertex triangle[3] = {};
        for (int i = 0; i < 3; i++) {
            const auto& [x, y] = corners.begin()[i];
            const float position[] = { x / 8 - 1, 1 - y / 8, 0.5f, 1 };
            std::copy_n(position, 4, triangle[i].position);
            triangle[i].clipFlags = flags;
        }
        batch.Clear();
        SetupTriangles(triangle, 1, batch);
        if (!batch.Count())
            return 0;
        int count = 0;
        for (int y = record->firstRow; y < record->endRow; y++)
            count += record->Span(y).right - record->Span(y).left;
        return count;
    }

    TriangleBatch batch;
    const SetupRecord* record;
};

TEST_F(Setups, CoverPixelsOnLeftAndTopEdges)
{
    EXPECT_EQ(CoveredPixels({ { 0, 0 }, { 4, 0 }, { 0, 4 } }), 4 + 3 + 2 + 1);
    EXPECT_EQ(record->firstRow, 0);
    EXPECT_EQ(record->endRow, 4);
    EXPECT_EQ(record->Span(4).left, record->Span(4).right);
    EXPECT_EQ(CoveredPixels({ { 4, 4 }, { 0, 4 }, { 4, 0 } }), 6); // the rest of the square
    // The corners' y are 19, 24 and 30 sixteenths. Lowest and highest both round up to row 2, so
    // no row is left.
    EXPECT_EQ(CoveredPixels({ { 1, 1.2f }, { 9, 1.5f }, { 4, 1.9f } }), 0);
    EXPECT_EQ(CoveredPixels({ { 0, 0 }, { 4, 4 }, { 8, 8 } }), 0);
    EXPECT_EQ(CoveredPixels({ { 0, 0 }, { 4, 0 }, { 0, 4 } }, 0), 0);    // not finite
    // These flags ask for no clipping. Project limits the corners to 16 pixels, which leaves 16 +
    // 15 + ... + 1 = 136.
    EXPECT_EQ(CoveredPixels({ { 0, 0 }, { 1e9f, 0 }, { 0, 17 } }), 136); // corners rounded out of the picture
}

TEST_F(Setups, CullByTheTurn)
{
    // With y upward, the determinant of this order is 0.5 * -0.5 = -0.25, so the mode that keeps
    // negative ones draws it.
    const int clockwise[] = { 10, 0, 10 };
    const int counterClockwise[] = { 10, 10, 0 };
    for (int mode = 0; mode < 3; mode++) {
        state.cullMode = CullMode(mode);
        EXPECT_EQ(CoveredPixels({ { 0, 0 }, { 4, 0 }, { 0, 4 } }), clockwise[mode]);
        EXPECT_EQ(CoveredPixels({ { 0, 0 }, { 0, 4 }, { 4, 0 } }), counterClockwise[mode]);
    }
}

TEST_F(Setups, CutAtTheEdgesOfThePicture)
{
    // Half of a square that is larger than the picture.
    EXPECT_EQ(CoveredPixels({ { -16, -16 }, { 48, -16 }, { -16, 48 } },
                  kFinite | kBeyondLeft | kBeyondTop | kBeyondRight | kBeyondBottom),
        0); // all beyond the same side, by these flags
    ProcessedVertex triangle[3] = {};
    // The long side runs along x - y = 6 and no point of the picture gets beyond 2, so clipping
    // must leave the whole picture.
    const float corners[][2] = { { -5, 5 }, { 11, 5 }, { -5, -11 } };
    for (int i = 0; i < 3; i++) {
        const float position[] = { corners[i][0], corners[i][1], 0.5f, 1 };
        std::copy_n(position, 4, triangle[i].position);
        triangle[i].clipFlags
            = kFinite | (position[0] > 1 ? kBeyondRight : kBeyondLeft) | (position[1] > 1 ? kBeyondTop : kBeyondBottom);
    }
    batch.Clear();
    SetupTriangles(triangle, 1, batch);
    ASSERT_EQ(batch.Count(), 1);
    EXPECT_EQ(record->firstRow, 0);
    EXPECT_EQ(record->endRow, 16);
    for (int y = 0; y < 16; y++) {
        EXPECT_EQ(record->Span(y).left, 0);
        EXPECT_EQ(record->Span(y).right, 16);
    }
}
