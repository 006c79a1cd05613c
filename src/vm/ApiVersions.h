#pragma once

#include <cstdint>

// Whatever appeared in a later version of the API says so: [API("674")] in a script, 14 here. There are two series of
// versions, one for programs of their own and one for movies. A series knows what another one has brought under a later
// version of its own, or not at all.

constexpr int kFirstApiVersion = 660;
constexpr uint8_t kHiddenApi = 20; // the machine's own: no content knows what has it
enum ApiSeries { kApiOfPrograms, kApiOfMovies };

constexpr uint8_t kApiInSeries[2][kHiddenApi + 1] = {
    { 0, 1, 3, 3, 4, 6, 6, 8, 8, 9, 11, 11, 13, 13, 15, 15, 17, 17, 19, 19, 20 },
    { 0, 20, 2, 20, 20, 5, 20, 7, 20, 20, 10, 20, 12, 20, 14, 20, 16, 20, 18, 20, 20 },
};
