#pragma once

#include "textengine/layout/Buffer.h"

struct tle_engine;

// Turns the characters of an analysed paragraph into placed glyphs, with the help of other
// fonts for what the wanted one lacks. Answers the new end. resolution: see tle_shaper.
int tle_shape(tle_buffer* buffer, int start, int end, tle_engine* engine, int32_t resolution);

// Of what is as wide as its place; the end of a line isn't.
int32_t tle_content_width(const tle_buffer* buffer, int start, int end);

// How far each element of a line stands from it, by the baselines that it and the line
// have. line: kBaselineCount positions, down.
void tle_place_baselines(tle_buffer* buffer, int start, int end, const int32_t* line);
// Where a font has its baselines, from one of them.
void tle_font_baselines(
    tle_status* status, const tle_font* font, int32_t size, int reference, bool vertical, int32_t* out);
