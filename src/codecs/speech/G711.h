#pragma once

#include <cstdint>

// Telephone-quality sound: 16-bit samples to A-law or mu-law bytes and back.

uint8_t G711LinearToALaw(int16_t sample);
int16_t G711ALawToLinear(uint8_t code);
uint8_t G711LinearToMuLaw(int16_t sample);
int16_t G711MuLawToLinear(uint8_t code);

// The first of count ascending entries that isn't below value; count when all are.
int G711SegmentSearch(int value, const int16_t* table, int count);
