#pragma once

#include <cstdint>
#include <string>
#include <vector>

class BitmapSurface;

// Compares what a test painted with a stored picture:
//
//   EXPECT_PICTURE(surface, "stars"); // src/<folder>/testdata/stars.png
//
// A difference leaves the painted picture and a map of the differing pixels in
// build/pictures/. With STORE_PICTURES=1 in the environment the test stores what it
// painted instead. Look at every picture before you commit it, and keep them small.
//
// Links test_pictures (TEST_LINKS).

struct Picture {
    int width = 0;
    int height = 0;
    std::vector<uint32_t> pixels; // premultiplied ARGB, top row first

    static Picture FromSurface(BitmapSurface& surface);
};

// Empty when the pictures agree within the tolerance in every channel, else what differs.
std::string ComparePicture(const Picture& picture, const std::string& folder, const char* name, int tolerance);

#define EXPECT_PICTURE_WITHIN(SURFACE, NAME, TOLERANCE)                                                                \
    EXPECT_EQ(ComparePicture(Picture::FromSurface(SURFACE), HOUSE_SEEDS "/../testdata", NAME, TOLERANCE), "")
#define EXPECT_PICTURE(SURFACE, NAME) EXPECT_PICTURE_WITHIN(SURFACE, NAME, 0)
