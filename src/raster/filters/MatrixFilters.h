#pragma once

#include "raster/filters/BitmapFilter.h"

#include <vector>

// Every channel of the result is a weighted sum of all channels.
struct ColorMatrixFilter : BitmapFilter {
    ColorMatrixFilter() { Prepare(); }

    int GetType() const override { return kColorMatrixFilter; }
    BitmapFilter* Clone() const override;
    bool Equals(const BitmapFilter& other) const override;
    IntRect GetFilterRect(const IntRect&, const IntRect& input, int, const FilterScale&) const override
    {
        return input;
    }
    bool Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
        const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale& scale) const override;

    void Prepare(); // after each change of the matrix

    // Rows: red, green, blue, alpha; columns: the same, and what is added, 0 to 255.
    float matrix[4][5] = { { 1 }, { 0, 1 }, { 0, 0, 1 }, { 0, 0, 0, 1 } };

    // Rows of premultiplied pixels, for matrices that fit into 16 bits. An opaque result has
    // its alpha overwritten.
    bool HasFixedForm() const { return m_form == kFixed; }
    void ConvertFixed(const uint32_t* in, uint32_t* out, int count, bool isOpaque) const;
    void ConvertFixedPlain(const uint32_t* in, uint32_t* out, int count, bool isOpaque) const;

private:
    enum Form { kFloat, kFixed, kAlphaOnly };

    void ConvertRow(const uint32_t* in, uint32_t* out, int count, bool isOpaque) const;
    uint32_t ConvertExactly(uint32_t straight, bool isOpaque) const;

    Form m_form;
    int16_t m_weights[4][4]; // by the input: red, green, blue, alpha; outputs in memory order: blue first
    int16_t m_offsets[4];
};

// Every pixel of the result is a weighted sum of the pixels around it.
struct ConvolutionFilter : BitmapFilter {
    int GetType() const override { return kConvolutionFilter; }
    BitmapFilter* Clone() const override;
    bool Equals(const BitmapFilter& other) const override;
    IntRect GetFilterRect(const IntRect&, const IntRect& input, int multiplier, const FilterScale&) const override;
    bool Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
        const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale& scale) const override;

    void Resize(int newColumns, int newRows); // values stay in their order, new ones are 0

    int columns = 0;
    int rows = 0;
    std::vector<float> matrix; // row by row; never shrinks
    float divisor = 1;
    float bias = 0;
    bool preserveAlpha = true;
    bool clamp = true;         // the source's edge goes on outside it
    uint32_t defaultColor = 0; // of what is outside, else

    // A matrix of three by three small whole numbers needs no fractions. The rows hold straight
    // pixels and begin one pixel to the left of the result.
    bool IsSmallAndWhole() const;
    void ConvolveRow(const uint32_t* const* rows, uint32_t* out, int count, bool isOpaque) const;
    void ConvolveRowPlain(const uint32_t* const* rows, uint32_t* out, int count, bool isOpaque) const;

    static inline bool s_isPlain = false; // for tests: others look at one pixel at a time, too

private:
    struct Picture;
    class NumberRows;
    template <int count>
    void SumTogether(NumberRows& numbers, const Picture& picture, int x, int y, uint32_t* out, bool isOpaque) const;
    void SumRow(
        NumberRows& numbers, const Picture& picture, int x, int y, uint32_t* out, int count, bool isOpaque) const;
    uint32_t Convert(const Picture& picture, int x, int y, bool isOpaque) const;
    int GetReciprocal() const;
};
