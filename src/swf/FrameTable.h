#pragma once

#include "memory/FixedSizeHeap.h"
#include "memory/GrowArray.h"

// Where a timeline's frames lie in the movie's data: one table for all clips of a
// sprite. Frame n is the tags from offsets[n] to offsets[n + 1].
struct FrameTable : FixedObject {
    ~FrameTable() { FixedFree(offsets); }

    void Begin(int offset) // of the first frame
    {
        frames = -1;
        EndFrame(offset);
    }
    void EndFrame(int offset) // behind a ShowFrame
    {
        GrowArray(offsets, frames + 1, capacity, frames + 2, 4);
        offsets[++frames] = offset;
    }

    int* offsets = nullptr;
    int frames = 0; // whole ones
    int capacity = 0;
    int soundHead = 0; // body of the tag that describes its stream sound; 0: none
};
