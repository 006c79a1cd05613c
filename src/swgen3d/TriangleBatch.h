#pragma once

#include "memory/FixedSizeHeap.h"
#include "swgen3d/SetupRecord.h"

// Triangles on their way from the setup to the pixels, in the order in which they are drawn.
class TriangleBatch {
public:
    static constexpr int kMaxTriangles = 64;

    TriangleBatch() = default;
    ~TriangleBatch()
    {
        FixedFree(m_records);
        FixedFree(m_spans);
    }
    TriangleBatch(const TriangleBatch&) = delete;
    TriangleBatch& operator=(const TriangleBatch&) = delete;

    void SetTargetRows(int rows); // only while it is empty
    void Clear();

    // Room for a triangle of rows [first, end). It belongs to the batch once it is added.
    SetupRecord& NextRecord(int firstRow, int endRow);
    void AddRecord(const SetupRecord& record, int32_t recordSize, int area);

    SetupRecord* Records() const { return reinterpret_cast<SetupRecord*>(m_records); }
    int Count() const { return m_count; }
    int Area() const { return m_area; } // in pixels, roughly

private:
    uint8_t* m_records = nullptr;
    RowSpan* m_spans = nullptr;
    int m_rows = 0;
    int m_count = 0;
    int m_usedBytes = 0;
    int m_usedSpans = 0;
    int m_area = 0;
};
