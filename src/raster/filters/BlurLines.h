#pragma once

#include <cstddef>
#include <cstdint>
#include <emmintrin.h>

// Blurs lines of samples with a box as wide as stated, several times over. The samples at the
// ends repeat outside.
//
// Rows and columns take the same road: sixteen bytes that lie side by side are blurred at
// once, along the columns, so rows are turned before and after. Results may go over what was
// read. One thread uses an object.
class LineBlur {
public:
    // A width up to 1 leaves the lines as they are; the widest is 254.
    LineBlur(double width, int passes, int length);
    ~LineBlur();
    LineBlur(const LineBlur&) = delete;
    LineBlur& operator=(const LineBlur&) = delete;

    explicit operator bool() const { return m_buffer; } // false without memory

    // How far a sample may reach.
    int GetReach() const { return m_blurs ? m_passes * (m_kernel.reach + 1) : 0; }

    // Skipped results, at either end, are not written: the output rows begin behind them.
    void BlurRows(const uint32_t* const* in, uint32_t* const* out, int count, int skipped = 0);
    void BlurRows(const uint8_t* const* in, uint8_t* const* out, int count, int skipped = 0);
    // Of so many bytes of each row; here the rows that are skipped stay as they are.
    void BlurColumns(uint8_t* const* rows, int bytes, int skipped = 0);

private:
    struct Kernel {
        enum Shape { kWhole, kHalves, kFractions };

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

    template <Kernel::Shape shape> void BlurOnce(const __m128i* in, __m128i* out) const;
    template <class Sample> void BlurTurned(const Sample* const* in, Sample* const* out, int count, int skipped);
    __m128i* Start(int line) const; // of a line that is to be blurred, one of kTogether
    __m128i* Blur(__m128i* line) const;

    static constexpr int kTogether = 4; // 64 bytes of a row, as the memory delivers them

    Kernel m_kernel = {};
    int m_passes;
    int m_length;
    bool m_blurs;
    size_t m_lineSize; // columns, with the room that the passes need
    uint8_t* m_buffer;
};
