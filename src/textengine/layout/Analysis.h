#pragma once

#include <cstdint>

struct tle_allocator;
struct tle_buffer;

// What is found out about a paragraph before its characters become glyphs: directions,
// clusters, words, scripts and kerning. Groups are entered.
void tle_analyze(tle_buffer* buffer, int start, int end);

void tle_resolve_bidi(tle_buffer* buffer, int start, int end);
// The same for a bare paragraph that is read from the left, a level for each unit. False: all
// of it is, and the levels stay as they were.
bool tle_find_levels(tle_allocator* allocator, const char16_t* text, int count, uint8_t* levels);
bool tle_may_turn(char16_t unit);                              // texts without such a one are read from the left
int tle_mark_clusters(tle_buffer* buffer, int start, int end); // how many there are
void tle_mark_words(tle_buffer* buffer, int start, int end);
void tle_assign_scripts(tle_buffer* buffer, int start, int end);
void tle_resolve_auto_kerning(tle_buffer* buffer, int start, int end);

// ---- Only when they are asked for

void tle_map_symbol_fonts(tle_buffer* buffer, int start, int end);

enum tle_case_mode { kCaseAsIs = 0, kCaseUpper = 1, kCaseLower = 2, kCaseSmallCapitals = 3 };
// Answers the new end: some letters become several.
int tle_apply_case(tle_buffer* buffer, int start, int end, tle_case_mode mode);

// Turns characters whose rotation is automatic: wide ones as upright says, others as
// rotated does.
void tle_resolve_auto_rotation(tle_buffer* buffer, int start, int end, int upright, int rotated);
