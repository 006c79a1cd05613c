#pragma once

#include "capture/BlockGrid.h"

// A captured frame: pixels of 24 or 32 bits (blue, green, red first), the bottom row
// first, with rows filled up to 4 bytes where the source does so.
struct FrameBuffer : FixedObject {
    explicit FrameBuffer(uint32_t bytes)
        : data(bytes ? static_cast<uint8_t*>(FixedNewArray(bytes, 1)) : nullptr)
        , ownsData(bytes != 0)
        , size(bytes)
    {
    }
    ~FrameBuffer()
    {
        if (ownsData)
            FixedFree(data);
        BlockGrid::Release(grid);
    }
    FrameBuffer(const FrameBuffer&) = delete;
    FrameBuffer& operator=(const FrameBuffer&) = delete;

    void AttachGrid(BlockGrid* newGrid) // may be null
    {
        if (newGrid)
            newGrid->refCount++;
        BlockGrid::Release(grid);
        grid = newGrid;
    }

    uint8_t* data;
    bool ownsData;
    uint32_t size;
    BlockGrid* grid = nullptr; // where the source compares tiles
    uint32_t captureTimeMs = 0;
};
