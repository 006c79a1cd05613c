#pragma once

#include "textengine/aa/AaNumbers.h"

// Strokes of one direction, each to be given a row (or column) of pixels of its own.
struct AaStemZone {
    float position; // across the stroke
    float from;     // its extent along itself
    float to;
    float width;
    int32_t group; // whose edges it moves

    int32_t chosen;
    int32_t alternative; // the pixel before, when that is near enough
    bool mayLower;
    bool mayPropagate;
    bool merged; // shares a neighbour's pixel
    int32_t neighbourCount;
    AaStemZone* neighbours[4]; // before it, and near

    void Choose(int32_t pixel, bool mayStepBack)
    {
        chosen = pixel;
        alternative = mayStepBack ? pixel - 1 : pixel;
        mayLower = mayPropagate = merged = false;
        neighbourCount = 0;
    }
};

// Sorts them by position and moves those apart that would share a pixel.
void AaPlaceStemZones(AaStemZone* zones, int count);
