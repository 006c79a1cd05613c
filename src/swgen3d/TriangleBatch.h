#pragma once

#include "memory/FixedSizeHeap.h"
#include "swgen3d/SetupRecord.h"

// Triangles on their way from the setup to the pixels, in the order in which they are drawn.
class TriangleBatch {
public:
    static constexpr int kMaxTriangles = 64;

    TriangleBatch() = default;
    ~TriangleBatch();
    TriangleBatch(const TriangleBatch&) = delete;
    TriangleBatch& operator=(const TriangleBatch&) = delete;

    void Reserve(); // before the first triangle
    void Clear();
    void Shrink(); // gives back what only large triangles need; while it is clear

    // Room for a triangle of rows [first, end), or null when there is no memory. It belongs to the
    // batch once it is added.
    SetupRecord* NextRecord(int firstRow, int endRow);
    void AddRecord(SetupRecord& record, int32_t recordSize, int area);

    SetupRecord* Records() const { return reinterpret_cast<SetupRecord*>(m_records); }
    SetupRecord* Record(int number) const; // they all have one size
    int Count() const { return m_count; }
    // From the first one on, up to and with the next that takes long to draw.
    int CountToLarge(int first) const;
    int Area() const { return m_area; } // in pixels, roughly

private:
    // The ends of rows lie in blocks, each of them large enough for any triangle.
    static constexpr int kBlockSpans = kMaxTargetRows + 2;
    static constexpr int kKeptBlocks = 2;

    // Threads fill neighbouring batches: what changes is kept apart by the blocks, which hardly do.
    uint8_t* m_records = nullptr;
    int m_usedBytes = 0; // of the records
    int m_count = 0;
    int m_area = 0;
    int m_usedSpans = 0; // of the block
    int m_block = 0;
    RowSpan* m_blocks[kMaxTriangles] = {};
};
