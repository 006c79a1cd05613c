#pragma once

#include "textengine/layout/Buffer.h"
#include "textengine/layout/Widths.h"

// The rules for where lines may end and how their spaces give way: those of East Asian
// composition, where each pair of characters has its spacing, and those of other languages,
// where words part at spaces.

enum tle_line_justification {
    kUnjustified = 0,
    kAllButLast = 1,
    kAllIncludingLast = 2,
    kAllButMandatory = 3,
};

// Classes that both kinds share.
enum tle_justifier_class : uint8_t {
    kOtherClass = 0,
    kTabClass = 1,
    kLineEndClass = 2,
    kGraphicClass = 3,
    kGroupClass = 4,
};

enum tle_east_asian_style : uint8_t { kPushInKinsoku = 0, kPushOutOnly = 1, kLeastAdjustment = 2 };

struct tle_justifier {
    tle_allocator* allocator;
    bool isEastAsian;
    tle_line_justification lineJustification;

    // East Asian
    tle_east_asian_style style;
    bool hangsWideSpaces;

    // Others
    bool isFrench; // narrow spaces before some signs
    bool hangsFixedSpaces;
    tle_spacing spaces[3]; // fixed ones, those between words, and narrow ones
    tle_spacing letterSpacing;
};

tle_justifier* tle_create_ea_justifier(tle_allocator* allocator, tle_status* status, const tle_locale* locale);
tle_justifier* tle_create_space_justifier(tle_allocator* allocator, tle_status* status, const tle_locale* locale);
inline void tle_free_object(tle_justifier* justifier)
{
    if (justifier)
        tle_delete(justifier->allocator, justifier);
}

// In 1 for the usual width.
void tle_space_justifier_set_spacing(tle_justifier* justifier, double minimum, double natural, double maximum);
void tle_space_justifier_set_letter_spacing(tle_justifier* justifier, double minimum, double natural, double maximum);

// Before the first line: classes, halves of wide signs, and breaks that nobody has set.
void tle_find_breaks(tle_buffer* buffer, int start, int end, tle_justifier* justifier);

// ---- For the line builder

bool tle_justifier_hangs(const tle_justifier& justifier, int justifierClass); // past the line's end
const tle_spacing* tle_justifier_class_spacing(const tle_justifier& justifier, int justifierClass); // null: none
// The space that a pair puts on the side of one of them.
enum tle_side { kBehindFirst = 0, kBeforeFirst = 1 };
const tle_spacing* tle_justifier_pair_spacing(const tle_justifier& justifier, int first, int second, tle_side side);
bool tle_justifier_has_pairs(const tle_justifier& justifier, int first, int second);
bool tle_justifier_needs_pairs(const tle_justifier& justifier); // at all
bool tle_justifier_accepts(const tle_justifier& justifier, const tle_width_acc& line);

struct tle_candidate {
    const tle_width_acc& widths;
    int end;
};

// Whether the first candidate becomes the line.
bool tle_justifier_takes_first(const tle_justifier& justifier, const tle_candidate& first, const tle_candidate& second,
    int32_t width, const tle_buffer& buffer);
