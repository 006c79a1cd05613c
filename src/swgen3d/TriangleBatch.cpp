#include "swgen3d/TriangleBatch.h"

// The pairs of rows that reach beyond a triangle find a row there.
static constexpr int kRowsAround = 2;

void TriangleBatch::SetTargetRows(int rows)
{
    constexpr size_t kRecordSize = sizeof(SetupRecord) + kPlaneCount * sizeof(InterpolationPlane);

    if (!m_records)
        m_records = static_cast<uint8_t*>(FixedNewArray(kMaxTriangles, kRecordSize));
    if (rows <= m_rows)
        return;
    FixedFree(m_spans);
    m_spans = nullptr; // for the case that the next line has no memory and doesn't return
    m_rows = 0;
    m_spans = static_cast<RowSpan*>(FixedNewArray(kMaxTriangles, sizeof(RowSpan) * size_t(rows + kRowsAround)));
    m_rows = rows;
}

void TriangleBatch::Clear()
{
    m_count = 0;
    m_usedBytes = 0;
    m_usedSpans = 0;
    m_area = 0;
}

SetupRecord& TriangleBatch::NextRecord(int firstRow, int endRow)
{
    auto& record = *reinterpret_cast<SetupRecord*>(m_records + m_usedBytes);
    record.firstRow = firstRow;
    record.endRow = endRow;
    record.spans = ToWord(m_spans + m_usedSpans) - uint32_t(firstRow - 1) * uint32_t(sizeof(RowSpan));
    return record;
}

void TriangleBatch::AddRecord(const SetupRecord& record, int32_t recordSize, int area)
{
    m_count++;
    m_usedBytes += recordSize;
    m_usedSpans += record.endRow - record.firstRow + kRowsAround;
    m_area += area;
}
