#pragma once

#include <cstddef>
#include <cstdint>
#include <emmintrin.h>

// As many bytes as are blurred at once, from as many lines that lie side by side.
struct alignas(32) BlurColumn {
    __m128i halves[2];
};

// A box, and how its samples are summed up.
struct BlurBox {
    enum Shape { kWhole, kHalves, kFractions };
    static constexpr int kWidest = 254; // wider ones are made as wide

    bool Setup(double width); // false when there is nothing to blur
    void SetDivisor(int total);

    int reach;   // the box covers 2 * reach + 1 whole pixels and a part of one more at each end
    Shape shape; // of those parts: none, half a pixel, anything
    int weight;  // of a whole pixel; so small that the sums fit into 16 bits
    int edgeWeight;
    // sum / total weight = ((sum + increment) * reciprocal >> 16) >> shift
    int increment;
    int reciprocal;
    int shift;
};

// One pass. The line goes on for reach + 1 columns beyond both ends. Results may go over columns
// that lie reach + 1 or more before theirs.
void BlurOnce(const BlurBox& box, const BlurColumn* in, BlurColumn* out, int length);
void BlurOnceAvx2(const BlurBox& box, const BlurColumn* in, BlurColumn* out, int length);

// Blurs lines of samples with a box as wide as stated, several times over. The samples at the
// ends repeat outside.
//
// Rows and columns take the same road: bytes that lie side by side are blurred at once, along
// the columns, so rows are turned before and after. Results may go over what was read. One
// thread uses an object.
class LineBlur {
public:
    static constexpr int kPixelRows = 8; // that are blurred at once

    // A width up to 1 leaves the lines as they are; the widest is BlurBox::kWidest.
    LineBlur(double width, int passes, int length);
    ~LineBlur();
    LineBlur(const LineBlur&) = delete;
    LineBlur& operator=(const LineBlur&) = delete;

    explicit operator bool() const { return m_buffer; } // false without memory

    // How far a sample may reach.
    int GetReach() const { return m_blurs ? m_passes * (m_box.reach + 1) : 0; }

    // Skipped results, at either end, are not written: the output rows begin behind them.
    void BlurRows(const uint32_t* const* in, uint32_t* const* out, int count, int skipped = 0);
    void BlurRows(const uint8_t* const* in, uint8_t* const* out, int count, int skipped = 0);
    // Of each row the bytes first to end - 1; here the rows that are skipped stay as they are.
    void BlurColumns(uint8_t* const* rows, int end, int skipped = 0, int first = 0);

private:
    template <class Sample> void BlurTurned(const Sample* const* in, Sample* const* out, int count, int skipped);
    BlurColumn* Start(int line) const; // of a line that is to be blurred, one of kTogether
    BlurColumn* Blur(BlurColumn* line) const;

    static constexpr int kTogether = 2; // 64 bytes of a row, as the memory delivers them

    BlurBox m_box = {};
    int m_passes;
    int m_length;
    bool m_blurs;
    size_t m_lineSize; // columns, with the room that the passes need
    uint8_t* m_buffer;
};
