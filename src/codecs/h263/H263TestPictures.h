/*
 * Fills a tightly packed picture, top row first and three bytes a pixel, from its size and time
 * alone, so the same arguments give the same bytes.
 */
#pragma once

#include <cmath>
#include <cstdint>
#include <vector>

// A textured picture that drifts, with a disc that moves faster; 24-bit pixels.
inline std::vector<uint8_t> MakeMovingPicture(int width, int height, int time)
{
    std::vector<uint8_t> pixels(size_t(width) * size_t(height) * 3);
    uint8_t* pixel = pixels.data();
    const double discX = width * (0.5 + 0.3 * std::sin(time * 0.05));
    const double discY = height * 0.5;
    for (int y = 0; y < height; y++) {
        for (int x = 0; x < width; x++, pixel += 3) {
            // shade stays within -1 and 1, so the three values span 40 to 200, 70 to 190 and 40 to
            // 180 and fit a byte.
            const double shade = std::sin((x + time * 0.5) * 0.21) * std::cos((y - time * 0.25) * 0.17);
            const bool disc = std::hypot(x - discX, y - discY) < height * 0.2;
            pixel[0] = uint8_t(disc ? 40 : 120 + 80 * shade);
            pixel[1] = uint8_t(disc ? 90 + x % 16 * 4 : 130 + 60 * shade);
            pixel[2] = uint8_t(disc ? 220 : 110 - 70 * shade);
        }
    }
    return pixels;
}
