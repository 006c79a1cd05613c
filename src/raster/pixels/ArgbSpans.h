#pragma once

#include "raster/WidePixel.h"

#include <array>
#include <cstdint>

// Rows of 32-bit pixels: premultiplied ARGB words, the form of targets, bitmaps, ramps
// and of every span that a fill produces.
//
// "Over" is premultiplied source-over: d' = s + (d * (256 - alpha of s) >> 8) in each
// lane. Stored bitmaps may hold colours above their alpha, so results are clamped.
//
// Each function has a plain twin, called FooPlain, which gives the same pixels. What is called
// FooAvx2 paints the pixels that fill whole steps of it, and answers how many these were.

inline uint32_t PackWide(const WidePixel& p) // lanes of 0 to 255
{
    return uint32_t(p.alpha) << 24 | uint32_t(p.red) << 16 | uint32_t(p.green) << 8 | p.blue;
}

inline WidePixel ColorToWide(uint32_t argb)
{
    return { uint16_t(argb & 0xff), uint16_t(argb >> 8 & 0xff), uint16_t(argb >> 16 & 0xff), uint16_t(argb >> 24) };
}

uint32_t ArgbOver(uint32_t source, uint32_t destination);

void FillWords32(uint32_t* destination, uint32_t value, int count);
void FillWords32Plain(uint32_t* destination, uint32_t value, int count);

void CompositeSpanOver(const uint32_t* source, uint32_t* destination, int count);
void CompositeSpanOverPlain(const uint32_t* source, uint32_t* destination, int count);
int CompositeSpanOverAvx2(const uint32_t* source, uint32_t* destination, int count);

void CompositeConstantOver(uint32_t source, uint32_t* destination, int count);
void CompositeConstantOverPlain(uint32_t source, uint32_t* destination, int count);
int CompositeConstantOverAvx2(uint32_t source, uint32_t* destination, int count);

// Covers pixels with a colour: ink says how far, 0 not at all, 255 wholly.
void InkSpan(uint32_t color, const uint8_t* ink, uint32_t* out, int count);
void InkSpanPlain(uint32_t color, const uint8_t* ink, uint32_t* out, int count);
int InkSpanAvx2(uint32_t color, const uint8_t* ink, uint32_t* out, int count);

void MakeSpanOpaque(uint32_t* pixels, int count);
void MakeSpanOpaquePlain(uint32_t* pixels, int count);

// The alpha of each pixel, with the bits of the mask turned round.
void ExtractAlphaSpan(const uint32_t* pixels, uint8_t* out, int count, uint8_t mask);
void ExtractAlphaSpanPlain(const uint32_t* pixels, uint8_t* out, int count, uint8_t mask);

// Three bytes a pixel: blue, green, red. What is read becomes opaque.
void ReadSpan24(const uint8_t* source, uint32_t* out, int count);
void ReadSpan24Plain(const uint8_t* source, uint32_t* out, int count);
int ReadSpan24Avx2(const uint8_t* source, uint32_t* out, int count);
void WriteSpan24(const uint32_t* source, uint8_t* destination, int count);

// Premultiplies a straight colour: each channel c becomes c * (alpha + 1) >> 8.
uint32_t PremultiplyArgb(uint32_t argb);

// The straight colour, opaque unless it was fully transparent.
void UnpremultiplyWidePixel(WidePixel& pixel);

constexpr std::array<uint16_t, 256> MakeUnpremultiplyTable()
{
    std::array<uint16_t, 256> table {};
    for (int alpha = 1; alpha < 256; alpha++)
        table[alpha] = uint16_t(65280 / alpha);
    return table;
}

// c * UnpremultiplyTable[alpha] >> 8 is the straight channel of c.
inline constexpr std::array<uint16_t, 256> UnpremultiplyTable = MakeUnpremultiplyTable();

// Between straight and premultiplied pixels, as BitmapData and the filters round them.
//
// Scales all four channels; an opaque straight colour takes its alpha as the factor.
uint32_t PremultiplyPixel(uint32_t pixel, uint32_t factor);
uint32_t UnpremultiplyPixel(uint32_t pixel); // keeps the alpha
