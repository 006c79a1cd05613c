/*
 * Finds motion vectors for a macroblock by trying the whole pixels of a small window and then the
 * half pixels around the winner. FillHalfPixels has to run first: it interpolates the reference
 * into three more planes, so a half-pixel candidate is only a matter of picking a plane.
 * SearchMotion searches for the macroblock and again for its four blocks, and returns both results
 * with their costs.
 */
#include "codecs/h263/MotionSearch.h"

#include <climits>

void MotionReference::FillHalfPixels(const H263BlockKernels& kernels)
{
    // No vector leads further out than this.
    static constexpr int kReach = 16;
    const BorderedPlane& whole = planes[0];
    for (int y = -kReach; y < whole.height + kReach; y += 16) {
        for (int x = -kReach; x < whole.width + kReach; x += 16) {
            // Bit 0 of half is half a pixel to the right and bit 1 half a pixel down, the
            // numbering by which At picks a plane.
            for (int half = 1; half < 4; half++) {
                kernels.predict(
                    whole.At(x, y), whole.pitch, planes[half].At(x, y), planes[half].pitch, 16, half & 1, half >> 1);
            }
        }
    }
}

namespace {

// Whole pixels that a vector may span, both ends included.
struct Window {
    int left, right, top, bottom;

    bool Holds(int x, int y) const { return x >= left && x <= right && y >= top && y <= bottom; }
};

} // namespace

// Blocks may stick out of the picture by 8 pixels.
static Window MakeWindow(const BorderedPlane& plane, int x, int y, int before, int behind)
{
    return { std::max(-before, -8 - x), std::min(behind, plane.width - 8 - x), std::max(-before, -8 - y),
        std::min(behind, plane.height - 8 - y) };
}

// The best vector below a cost, which becomes its own.
template <class Difference>
static MotionVector Search(const Window& window, bool tryZero, int& cost, const Difference& difference)
{
    MotionVector best;
    const auto consider = [&](MotionVector vector) {
        const int found = difference(vector);
        if (found < cost) {
            cost = found;
            best = vector;
        }
    };
    for (int y = window.top; y <= window.bottom; y++) {
        for (int x = window.left; x <= window.right; x++) {
            if (tryZero || x || y)
                consider({ 2 * x, 2 * y });
        }
    }
    // A copy, because best moves while the neighbours are tried. Holds asks for the whole pixel
    // beyond, so with right at 3 a centre of 3 gets no step to 3.5.
    const MotionVector centre = best;
    for (int y = -1; y <= 1; y++) {
        for (int x = -1; x <= 1; x++) {
            if ((x || y) && window.Holds(centre.x / 2 + x, centre.y / 2 + y))
                consider({ centre.x + x, centre.y + y });
        }
    }
    return best;
}

MotionFound SearchMotion(const H263BlockKernels& kernels, const MotionReference& reference, const uint8_t* pixels,
    int pitch, int x, int y, int zeroDifference)
{
    MotionFound found {};
    // Zero is already costed, so Search leaves it out and others must beat it by more than the
    // bonus: from 500 the search starts at 400, and 399 wins but 400 does not.
    found.wholeCost = zeroDifference - kZeroVectorBonus;
    found.whole = Search(MakeWindow(reference.planes[0], x, y, 4, 3), false, found.wholeCost, [&](MotionVector vector) {
        int referencePitch;
        const uint8_t* at = reference.At(x, y, vector, referencePitch);
        return kernels.difference16(pixels, pitch, at, referencePitch);
    });
    for (int i = 0; i < 4; i++) {
        const int blockX = x + (i & 1) * 8;
        const int blockY = y + (i >> 1) * 8;
        const uint8_t* block = pixels + ptrdiff_t(i >> 1) * 8 * pitch + (i & 1) * 8;
        // Zero is a candidate like the others here, and INT_MAX lets the first one win. The window
        // lies around the block's own place, not around the macroblock's vector.
        int cost = INT_MAX;
        found.blocks[i]
            = Search(MakeWindow(reference.planes[0], blockX, blockY, 1, 0), true, cost, [&](MotionVector vector) {
                  int referencePitch;
                  const uint8_t* at = reference.At(blockX, blockY, vector, referencePitch);
                  return kernels.difference8(block, pitch, at, referencePitch);
              });
        found.blocksCost += cost;
    }
    return found;
}
