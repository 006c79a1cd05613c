#pragma once

#include "textengine/layout/Buffer.h"
#include "textengine/shaping/LayoutTables.h"

// Turns characters of one script into placed glyphs. Before the characters are mapped to
// glyphs a script prepares them; afterwards it applies its features to runs of one font and
// format. Most scripts do both alike.

struct tle_shaper {
    // Both answer the new end of the range. resolution: 1/2048 pixels an inch that device
    // fonts round their advances for; 0: they don't.
    int (*prepare)(tle_buffer* buffer, int start, int end);
    int (*shape)(tle_buffer* buffer, int start, int end, int32_t resolution);
};

const tle_shaper& tle_shaper_of(int script);
uint32_t tle_script_ot_tag(int script);

// ---- The driver that every shape routine ends in

struct tle_script_feature {
    uint32_t tag;
    tle_feature_record record;
};

struct tle_script_features {
    const tle_script_feature* features = nullptr;
    int count = 0;
};

int tle_shape_features(tle_buffer* buffer, int start, int end, int32_t resolution, uint32_t scriptTag,
    tle_script_features substitutions = {}, tle_script_features positions = {});

// One substitution after the other, for scripts that go by stages.
int tle_shape_stages(tle_buffer* buffer, int start, int end, uint32_t scriptTag, tle_script_features features);

uint32_t tle_language_tag(const tle_element& element);

// ---- Steps of preparing

// Characters that aren't seen go, others are mirrored. The levels tell how much may join
// across a joiner (U+200D) and a non-joiner.
int tle_shape_prepare_generic(
    tle_buffer* buffer, int start, int end, int joinerLevel, int nonJoinerLevel, bool marksTakeNoRoom = false);
// -1: it went into the glyph before it. Else it is a space without width.
int tle_shape_control(tle_buffer* buffer, int position);
bool tle_is_line_control(int32_t character); // a tab or an end of line

inline constexpr int32_t kZeroWidthNonJoiner = 0x200c;
inline constexpr int32_t kZeroWidthJoiner = 0x200d;

// ---- Scripts with rules of their own

int tle_arabic_prepare(tle_buffer* buffer, int start, int end);
int tle_arabic_shape(tle_buffer* buffer, int start, int end, int32_t resolution);
int tle_thai_prepare(tle_buffer* buffer, int start, int end);
int tle_thai_shape(tle_buffer* buffer, int start, int end, int32_t resolution);
int tle_tibetan_prepare(tle_buffer* buffer, int start, int end);
int tle_tibetan_shape(tle_buffer* buffer, int start, int end, int32_t resolution);
int tle_indic_prepare(tle_buffer* buffer, int start, int end);
int tle_khmer_prepare(tle_buffer* buffer, int start, int end);
int tle_indic_shape(tle_buffer* buffer, int start, int end, int32_t resolution);
