#include "platform/desktop/IconFile.h"

#include "LetterSize.h"
#include "winuser.h"

#include <algorithm>
#include <cstdlib>
#include <span>

namespace {

constexpr size_t kHeaderSize = 6;
constexpr size_t kEntrySize = 16;
constexpr uint32_t kBitmapHeaderSize = 40;
constexpr int kMaxSize = 256;
constexpr uint16_t kCursorType = 2;

using Bytes = std::span<const BYTE>;

uint32_t ReadNumber(Bytes bytes, size_t at, int count)
{
    uint32_t value = 0;
    for (int i = 0; i < count; i++)
        value |= uint32_t(bytes[at + size_t(i)]) << 8 * i;
    return value;
}

size_t PitchOf(int width, int bits)
{
    return size_t(width * bits + 31) / 32 * 4;
}

// Colours, from the bottom up, then a mask of the same size whose bits clear a pixel.
std::shared_ptr<IconPicture> ReadPicture(Bytes bytes)
{
    if (bytes.size() < kBitmapHeaderSize || ReadNumber(bytes, 0, 4) != kBitmapHeaderSize)
        return nullptr;
    const int width = int(ReadNumber(bytes, 4, 4));
    const int height = int(ReadNumber(bytes, 8, 4)) / 2;
    const int bits = int(ReadNumber(bytes, 14, 2));
    const bool isKnown = bits == 1 || bits == 4 || bits == 8 || bits == 24 || bits == 32;
    if (width <= 0 || width > kMaxSize || height <= 0 || height > kMaxSize || !isKnown)
        return nullptr;
    const size_t colours = bits <= 8 ? size_t(1) << bits : 0;
    const size_t pixels = kBitmapHeaderSize + colours * 4;
    const size_t mask = pixels + PitchOf(width, bits) * size_t(height);
    if (bytes.size() < mask + PitchOf(width, 1) * size_t(height))
        return nullptr;

    auto picture = std::make_shared<IconPicture>();
    picture->width = width;
    picture->height = height;
    bool hasAlpha = false;
    for (int y = height - 1; y >= 0; y--) {
        const size_t row = pixels + PitchOf(width, bits) * size_t(y);
        for (int x = 0; x < width; x++) {
            uint32_t pixel;
            if (bits <= 8) {
                const int perByte = 8 / bits;
                const int shift = (perByte - 1 - x % perByte) * bits;
                const uint32_t index = bytes[row + size_t(x / perByte)] >> shift & ((1u << bits) - 1);
                pixel = ReadNumber(bytes, kBitmapHeaderSize + index * 4, 3);
            } else {
                pixel = ReadNumber(bytes, row + size_t(x * bits / 8), bits / 8);
            }
            hasAlpha |= pixel >> 24 != 0;
            picture->pixels.push_back(pixel);
        }
    }
    for (int i = 0; i < width * height && !hasAlpha; i++) {
        const int x = i % width;
        const size_t row = mask + PitchOf(width, 1) * size_t(height - 1 - i / width);
        const bool isClear = bytes[row + size_t(x / 8)] & 0x80 >> x % 8;
        uint32_t& pixel = picture->pixels[size_t(i)];
        pixel = isClear ? 0 : pixel | 0xff000000;
    }
    return picture;
}

// A disc with a sign of white strokes on it, in a field of 32 by 32.
struct Sign {
    WORD number;
    uint32_t colour;
    bool isCross;
    RECT strokes[5];
};

constexpr Sign kSigns[] = {
    { 32512, 0x3399ff, false, { { 9, 9, 23, 12 }, { 9, 14, 23, 23 } } },
    { 32513, 0xd03030, true, {} },
    { 32514, 0x3070c0, false,
        { { 11, 7, 20, 10 }, { 18, 9, 21, 15 }, { 14, 14, 19, 17 }, { 14, 16, 17, 20 }, { 14, 22, 17, 25 } } },
    { 32515, 0xe0a000, false, { { 14, 7, 18, 19 }, { 14, 21, 18, 25 } } },
    { 32516, 0x3070c0, false, { { 14, 7, 18, 11 }, { 14, 13, 18, 25 } } },
};

} // namespace

std::shared_ptr<const IconPicture> ReadIconFile(const BYTE* data, size_t size, int wantedSize)
{
    const Bytes bytes(data, size);
    if (size < kHeaderSize)
        return nullptr;
    const bool isCursor = ReadNumber(bytes, 2, 2) == kCursorType;
    const size_t count = std::min<size_t>(ReadNumber(bytes, 4, 2), (size - kHeaderSize) / kEntrySize);
    std::shared_ptr<IconPicture> best;
    for (size_t i = 0; i < count; i++) {
        const size_t entry = kHeaderSize + i * kEntrySize;
        const size_t offset = ReadNumber(bytes, entry + 12, 4);
        if (offset >= size)
            continue;
        const std::shared_ptr<IconPicture> picture = ReadPicture(bytes.subspan(offset));
        const auto distance = [=](const IconPicture& each) { return std::abs(each.width - wantedSize); };
        if (!picture || (best && distance(*best) < distance(*picture)))
            continue;
        best = picture;
        if (isCursor)
            best->hotspot = { LONG(ReadNumber(bytes, entry + 4, 2)), LONG(ReadNumber(bytes, entry + 6, 2)) };
    }
    return best;
}

std::shared_ptr<const IconPicture> SystemIcon(WORD number)
{
    constexpr int kField = 32;
    const int size = WithLetters(kField);
    const auto sign = std::ranges::find(kSigns, number, &Sign::number);
    if (sign == std::end(kSigns))
        return nullptr;
    auto picture = std::make_shared<IconPicture>();
    picture->width = picture->height = size;
    for (int i = 0; i < size * size; i++) {
        const POINT point = { i % size * kField / size, i / size * kField / size };
        const int x = (2 * (i % size) + 1) * kField / size - kField; // from the middle, in halves
        const int y = (2 * (i / size) + 1) * kField / size - kField;
        const bool isInside = x * x + y * y <= 30 * 30;
        const bool isOnCross = sign->isCross && std::max(std::abs(x), std::abs(y)) <= 14
            && std::min(std::abs(x - y), std::abs(x + y)) <= 4;
        const bool isOnStroke
            = std::ranges::any_of(sign->strokes, [=](const RECT& each) { return PtInRect(&each, point); });
        picture->pixels.push_back(!isInside ? 0 : 0xff000000 | (isOnCross || isOnStroke ? 0xffffff : sign->colour));
    }
    return picture;
}
