#pragma once

struct Vp6EncoderSettings;

// Takes what the encoder tells about itself: a format for printf, and its only value. Null, as it
// begins: nothing is told.
// Set it while no driver is open.
extern void (*Vp6Trace)(const char* format, int value);

void Vp6TraceSettings(const Vp6EncoderSettings& colour, const Vp6EncoderSettings& alpha);
