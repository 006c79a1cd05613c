#pragma once

#include <cstdint>

// Which older behaviour a piece of code relies on, chosen by the level of its
// movie. A record in collected memory without pointers; the player's record goes on
// behind this one.
struct CompatibilitySwitches {
    enum CoreFlag : uint32_t {
        kKeepInsertedPrimitives = 0x1, // XML insert methods don't turn values into text
        kConstructErrorByValue = 0x2,  // constructing what is no object is NotAConstructor, not PropertyIsNoConstructor
        kBug504525 = 0x8,              // asked for by scripts
        kStopAtSecondPoint = 0x10,     // "1.2.3" is 1.2
        kNoPointWithoutDigits = 0x40,  // toFixed(0)
        kLargeIntegersOrder = 0x80,    // sorted arrays compare integers by value
        kKeepZeroUnits = 0x100,        // XML text goes on behind U+0000
        kFractionsOrder = 0x200,       // a comparison that answers 0.5 isn't taken for 0
        kSignedZeroMinMax = 0x800,
        kBug574600 = 0x2000,
        kStrictEndTags = 0x8000,
        kNullComparesAsText = 0x4000, // localeCompare
        kFourByteUtf8 = 0x10000,
        kSealedArraysAreOrdinary = 0x20000,
        kBug661330 = 0x40000,
        kVectorElementTypes = 0x80000, // the verifier knows the elements of object vectors
        kErrorStacks = 0x100000,       // errors remember where they were made
    };

    uint32_t core; // of CoreFlag

    bool has(uint32_t flag) const { return core & flag; }
    void initCoreFlags(int level);
};

constexpr int kNewestCompatibilityLevel = 6;
