#pragma once

#include <cstddef>
#include <cstdint>

// A fuzz target, written once and used twice: the fuzz program of its folder
// searches with it (<library>_fuzz NAME [corpus folder] [options]), and the
// folder's test program feeds it the files in seeds/NAME/.
//
//   FUZZ_TARGET(GifDecoder)
//   {
//       GifDecoder decoder(data, size);
//       decoder.DecodeAll();
//   }

struct FuzzTarget {
    using Body = void (*)(const uint8_t* data, size_t size);

    FuzzTarget(const char* name, const char* seeds, Body body);

    const char* name;
    const char* seeds; // folder of seed folders, from the project's root
    Body body;
    FuzzTarget* next; // all targets of the program
    static FuzzTarget* first;
};

#ifndef HOUSE_SEEDS
#define HOUSE_SEEDS ""
#endif

#define FUZZ_TARGET(NAME)                                                                                              \
    static void Fuzz##NAME(const uint8_t* data, size_t size);                                                          \
    static FuzzTarget fuzzTarget##NAME(#NAME, HOUSE_SEEDS, Fuzz##NAME);                                                \
    static void Fuzz##NAME([[maybe_unused]] const uint8_t* data, [[maybe_unused]] size_t size)
