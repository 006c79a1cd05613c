#pragma once

#include "raster/filters/BitmapFilter.h"

#include <vector>

// Every channel of the result is a weighted sum of all channels.
struct ColorMatrixFilter : BitmapFilter {
    int GetType() const override { return kColorMatrixFilter; }
    BitmapFilter* Clone() const override;
    bool Equals(const BitmapFilter& other) const override;
    IntRect GetFilterRect(const IntRect&, const IntRect& input, int, const FilterScale&) const override
    {
        return input;
    }
    bool Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
        const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale& scale) const override;

    // Rows: red, green, blue, alpha; columns: the same, and what is added, 0 to 255.
    float matrix[4][5] = { { 1 }, { 0, 1 }, { 0, 0, 1 }, { 0, 0, 0, 1 } };

private:
    bool ScalesAlphaOnly() const;
    uint32_t Convert(uint32_t pixel) const; // both straight
};

// Every pixel of the result is a weighted sum of the pixels around it.
struct ConvolutionFilter : BitmapFilter {
    int GetType() const override { return kConvolutionFilter; }
    BitmapFilter* Clone() const override;
    bool Equals(const BitmapFilter& other) const override;
    IntRect GetFilterRect(const IntRect&, const IntRect& input, int multiplier, const FilterScale&) const override;
    bool Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
        const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale& scale) const override;

    int columns = 0;
    int rows = 0;
    std::vector<float> matrix; // row by row
    float divisor = 1;
    float bias = 0;
    bool preserveAlpha = true;
    bool clamp = true;         // the source's edge goes on outside it
    uint32_t defaultColor = 0; // of what is outside, else

private:
    struct Picture;
    uint32_t Convert(const Picture& picture, int x, int y) const;
};
