/*
 * Stores the setup records of up to kMaxTriangles triangles in one array and their row spans in
 * blocks allocated on demand. NextRecord only prepares a place, and AddRecord claims it, so a
 * record that isn't added is overwritten by the next. Clear keeps the memory for the next round.
 */
#include "swgen3d/TriangleBatch.h"

#include <utility>

// The pairs of rows that reach beyond a triangle find a row there.
static constexpr int kRowsAround = 2;

TriangleBatch::~TriangleBatch()
{
    FixedFree(m_records);
    for (RowSpan* block : m_blocks)
        FixedFree(block);
}

void TriangleBatch::Reserve()
{
    constexpr size_t kRecordSize = sizeof(SetupRecord) + kPlaneCount * sizeof(InterpolationPlane);

    if (!m_records)
        m_records = static_cast<uint8_t*>(FixedNewArray(kMaxTriangles, kRecordSize));
}

void TriangleBatch::Clear()
{
    m_block = 0;
    m_usedSpans = 0;
    m_usedBytes = 0;
    m_count = 0;
    m_area = 0;
}

void TriangleBatch::Shrink()
{
    // Blocks are filled in order, so the first null ends the list.
    for (int i = kKeptBlocks; i < kMaxTriangles && m_blocks[i]; i++)
        FixedFree(std::exchange(m_blocks[i], nullptr));
}

SetupRecord* TriangleBatch::NextRecord(int firstRow, int endRow)
{
    if (m_usedSpans + endRow - firstRow + kRowsAround > kBlockSpans) {
        m_block++;
        m_usedSpans = 0;
    }
    // Several threads set triangles up, and these can't end early.
    RowSpan*& block = m_blocks[m_block];
    if (!block)
        block = static_cast<RowSpan*>(FixedNewArray(kBlockSpans, sizeof(RowSpan), kMayFail));
    if (!block)
        return nullptr;
    auto* const record = reinterpret_cast<SetupRecord*>(m_records + m_usedBytes);
    record->firstRow = firstRow;
    record->endRow = endRow;
    // Shifted so that a row's own number is its index. Rows 10 to 19 take 12 spans, from row 9 to
    // row 20.
    record->spans = ToWord(block + m_usedSpans) - uint32_t(firstRow - 1) * uint32_t(sizeof(RowSpan));
    return record;
}

SetupRecord* TriangleBatch::Record(int number) const
{
    // The size comes from the records added so far, so the batch mustn't be empty.
    return reinterpret_cast<SetupRecord*>(m_records + number * (m_usedBytes / m_count));
}

int TriangleBatch::CountToLarge(int first) const
{
    constexpr int kLargeArea = 64 * 64;

    // If the whole batch is small, no triangle can be large and all the rest go together.
    // Otherwise areas of 10, 5000 and 20 give 2 from the first one on, then 1.
    int end = m_area > kLargeArea ? first + 1 : m_count;
    while (end < m_count && Record(end - 1)->area <= kLargeArea)
        end++;
    return end - first;
}

void TriangleBatch::AddRecord(SetupRecord& record, int32_t recordSize, int area)
{
    record.area = area;
    m_count++;
    m_usedBytes += recordSize;
    m_usedSpans += record.endRow - record.firstRow + kRowsAround;
    m_area += area;
}
