#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <vector>

using Bytes = std::vector<uint8_t>;

// A rectangle in twips.
struct TwipsRect {
    int xmin = 0, xmax = 0, ymin = 0, ymax = 0;
};

// Scale and rotation are 1.0-based numbers, the translation is in twips.
struct TwipsMatrix {
    double a = 1, b = 0, c = 0, d = 1;
    int tx = 0, ty = 0;

    static TwipsMatrix Move(int tx, int ty) { return { 1, 0, 0, 1, tx, ty }; }
    static TwipsMatrix Scale(double sx, double sy, int tx = 0, int ty = 0) { return { sx, 0, 0, sy, tx, ty }; }
    static TwipsMatrix Rotate(double degrees, int tx = 0, int ty = 0);
};

// Multipliers in 1/256, offsets in 0 to 255 steps; red, green, blue, alpha.
struct ColorChange {
    int multiply[4] = { 256, 256, 256, 256 };
    int add[4] = {};
};

// Writes the fields and records that tags are made of.
class TagWriter {
public:
    Bytes bytes;

    TagWriter& U8(int value);
    TagWriter& U16(int value);
    TagWriter& U32(uint32_t value);
    TagWriter& Float(float value);
    TagWriter& EncodedU32(uint32_t value);
    TagWriter& Text(std::string_view text); // and a zero byte
    TagWriter& Data(const Bytes& data);
    TagWriter& Data(std::initializer_list<uint8_t> data);

    // Bit fields, most significant bit first. Align fills the last byte with zeros; so
    // does every byte-wise field.
    TagWriter& Bits(uint32_t value, int count);
    TagWriter& Align();

    TagWriter& Rect(const TwipsRect& rect);
    TagWriter& Matrix(const TwipsMatrix& matrix);
    TagWriter& Color(uint32_t argb, bool withAlpha);
    TagWriter& ColorTransform(const ColorChange& change, bool withAlpha);

    // A whole tag: header and body. The long form is used when it is needed or forced.
    TagWriter& Tag(int code, const Bytes& body, bool forceLong = false);

private:
    int m_bitsFree = 0; // in the last byte
};

// Bits that hold the value with its sign; 0 for 0.
int SignedBitCount(int value);
int SignedBitCount(std::initializer_list<int> values);
