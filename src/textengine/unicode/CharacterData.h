#pragma once

#include <cstdint>

// The tables that tools/unicode/make-tables writes; Characters.h reads them.

struct CharacterRecord {
    uint8_t script;
    uint8_t graphemeClass;
    uint8_t lineBreakClass;
    uint8_t wordBreakClass;
    uint8_t bidiClass;
    uint8_t joiningType;
    uint8_t flags; // CharacterFlag
};

enum CharacterFlag : uint8_t {
    kCharacterMark = 1, // non-spacing
    kCharacterIgnorable = 2,
    kCharacterSelector = 4, // of a variant
    kCharacterWhite = 8,
    kCharacterWide = 16,
    kCharacterPicture = 32, // an emoji, or made to become one
};

// Every step-th character from first to last moves by delta.
struct CaseRange {
    int32_t first;
    int32_t last;
    int32_t step;
    int32_t delta;
};

struct SpecialUpper {
    int32_t code;
    uint16_t units[3]; // 0: unused
};

struct MirrorPair {
    int32_t code;
    int32_t mirror;
};

struct CompositionPair {
    int32_t first;
    int32_t second;
    int32_t composed;
};

constexpr int kCharacterBlock = 64; // characters

extern const CharacterRecord kCharacterRecords[];
extern const uint16_t kCharacterBlocks[];  // block of a character / 64
extern const uint16_t kCharacterIndexes[]; // record of each character of a block
extern const CaseRange kUpperRanges[];
extern const int kUpperRangesCount;
extern const CaseRange kLowerRanges[];
extern const int kLowerRangesCount;
extern const SpecialUpper kSpecialUppers[];
extern const int kSpecialUppersCount;
extern const MirrorPair kMirrorPairs[];
extern const int kMirrorPairsCount;
extern const CompositionPair kCompositionPairs[];
extern const int kCompositionPairsCount;
