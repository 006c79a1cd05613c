#pragma once

#include "textengine/layout/Justifier.h"

// What Japanese composition knows of characters: 40 classes, and how much space each pair
// of them has between.

enum tle_east_asian_class_number : uint8_t {
    kIdeographicSpace = 24,
    kIdeograph = 30,
    kWestern = 37,
    kEastAsianSpace = 38,
};

int tle_east_asian_class(int32_t character, bool isVertical, int clusterLength);
// Which half of a wide sign has its ink: 0 the second, 1 the middle, 2 the first, 3 all.
int tle_bracket_kind(int32_t character, bool isVertical);
const tle_spacing* tle_east_asian_spacing(int first, int second, tle_side side); // null: none
// Whether signs that may not begin or end a line stand at one of two possible ends: the
// class behind the earlier and the one before the later.
bool tle_is_kinsoku_pair(int behindEarlier, int beforeLater);
