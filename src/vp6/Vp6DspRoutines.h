#pragma once

#include <cstddef>
#include <cstdint>

// How a vector moves blocks.
struct Vp6Motion {
    int x, y;           // whole samples, towards 0
    int phaseX, phaseY; // then eighths of a sample,
    int backX, backY;   // which count from so many samples before
    // Before this column and row of the area around a block, the edge between two blocks of the
    // reference is softened. 0: there is none.
    int edgeColumn, edgeRow;
    int edgeLimit;
    const int16_t (*filters)[4]; // for the eighths; null: they are the neighbours' weighted mean
    int leastVariance;           // of blocks that are filtered; others take the mean

    bool IsBetweenSamples() const { return phaseX | phaseY; }
    bool MeetsEdges() const { return edgeColumn | edgeRow; }
};

// Work on blocks, mostly of 8x8 samples, in a plain and a fast form with equal results.
//
// Encoder and decoder reconstruct with the same routines, so that their pictures stay
// equal to the last bit.
struct Vp6DspRoutines {
    // ---- Prediction

    // Copies a block that lies a fraction of a pixel (eighths) to the right of and below the
    // source. Without filters it takes the neighbours' weighted mean, else four taps; it
    // may read two samples and two rows around the block, and 16 bytes of each row.
    void (*PredictBlock)(const uint8_t* source, ptrdiff_t sourcePitch, uint8_t* target, ptrdiff_t targetPitch,
        int xPhase, int yPhase, const int16_t (*filters)[4]);
    // Copies the 12x12 samples around a block, two on the upper and left side, into an area whose
    // rows are kAreaPitch apart and softens its edges: one before a column, one before a row; 0
    // means none. Reads 16 bytes of each row; the area may be the source.
    void (*CopySmoothed)(const uint8_t* source, ptrdiff_t sourcePitch, int column, int row, int limit, uint8_t* area);
    int (*BlockVariance)(const uint8_t* block, ptrdiff_t pitch); // of every second sample and row

    // ---- Reconstruction

    // Dequantised coefficients, column by column, to differences row by row. The second form
    // takes all but the upper left 4x4 for 0.
    void (*InverseTransform)(const int16_t* coefficients, int16_t* residual);
    void (*InverseTransformCorner)(const int16_t* coefficients, int16_t* residual);
    void (*AddResidual)(const int16_t* residual, uint8_t* target, ptrdiff_t pitch);
    void (*AddConstant)(int difference, uint8_t* target, ptrdiff_t pitch);

    // ---- Whole blocks

    // Predicts two blocks that move alike; the sources are moved by whole samples already. Reads 16
    // bytes of the 12 rows around each. Null: this is done step by step, as is the other.
    void (*PredictPair)(const uint8_t* const (&sources)[2], ptrdiff_t sourcePitch, const Vp6Motion& motion,
        uint8_t* const (&targets)[2], ptrdiff_t targetPitch);
    // Does so for two neighbours of luma, and gives 4096 times the variances of what other samples
    // differ by from them.
    void (*MeasurePair)(const uint8_t* source, ptrdiff_t sourcePitch, const Vp6Motion& motion, const uint8_t* samples,
        ptrdiff_t pitch, int* variances);

    static constexpr ptrdiff_t kAreaPitch = 16;
    static constexpr int kAreaRows = 12;
};

extern const Vp6DspRoutines kVp6PlainRoutines;
extern const Vp6DspRoutines kVp6Sse2Routines;

void Vp6UseAvx2(Vp6DspRoutines& routines); // where that is faster

const Vp6DspRoutines& Vp6Routines(); // for this processor

namespace Vp6Cosines { // of multiples of pi / 16, in 65536ths
constexpr int C1 = 64277;
constexpr int C2 = 60547;
constexpr int C3 = 54491;
constexpr int C4 = 46341;
constexpr int C5 = 36410;
constexpr int C6 = 25080;
constexpr int C7 = 12785;
} // namespace Vp6Cosines

// What the whole transform makes of a block with a DC alone.
constexpr int Vp6TransformDc(int16_t dc)
{
    const int row = dc * Vp6Cosines::C4 >> 16;
    return ((row * Vp6Cosines::C4 >> 16) + 8) >> 4;
}

// Adds what dequantised coefficients stand for, column by column, and makes them 0. The extent says
// how much of the block they take up.
void Vp6AddTransformed(
    const Vp6DspRoutines& routines, int16_t* coefficients, int extent, uint8_t* target, ptrdiff_t pitch);

// The same with the DC by itself, which most blocks have alone. End is the position in the scan
// behind the last coefficient, and extent what the scan order says of it. False: nothing changed.
inline bool Vp6AddDifferences(const Vp6DspRoutines& routines, int16_t* coefficients, int dc, int end, int extent,
    uint8_t* target, ptrdiff_t pitch)
{
    if (end > 1) {
        coefficients[0] = int16_t(dc);
        Vp6AddTransformed(routines, coefficients, extent, target, pitch);
        return true;
    }
    const int difference = extent <= 1 ? int16_t((dc + 15) >> 5) : Vp6TransformDc(int16_t(dc));
    if (difference)
        routines.AddConstant(difference, target, pitch);
    return difference;
}
