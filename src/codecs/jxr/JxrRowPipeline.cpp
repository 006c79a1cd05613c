/*
 * Undoes both levels of the transform row by row, in place in the plane. Step drives it: each call
 * moves several neighbouring rows on by one stage, from the low-pass values and their overlap to
 * the high-pass transform and the overlap of samples. Rows have to be given in ascending order
 * without gaps, since a stage counts on earlier calls having done the rows above. IsHardAcross and
 * IsHardDown tell the overlaps which edges separate their two sides.
 */
#include "codecs/jxr/JxrRowPipeline.h"
#include "codecs/jxr/JxrBandDecoder.h"

#include <algorithm>

// Small quantisers give steps that grow evenly, larger ones steps that double every 16. Scaled and
// with a shift of 0, 40 gives (8 + 16) << 1 = 48; unscaled it gives (8 + 17) / 2 = 12, whatever
// the shift. A quantiser of 0 leaves the values as they are.
int JxrStepSize(int quantiser, bool isScaled, int shift)
{
    if (quantiser == 0)
        return 1;
    if (isScaled) {
        return quantiser < 16 ? quantiser << shift : (quantiser % 16 + 16) << (quantiser / 16 - 1 + shift);
    }
    if (quantiser < 32)
        return (quantiser + 3) / 4;
    if (quantiser < 48)
        return (quantiser % 16 + 17) / 2 << (quantiser / 16 - 2);
    return (quantiser % 16 + 16) << (quantiser / 16 - 3);
}

int JxrRowPipeline::Step(int row)
{
    const auto isDecoded = [&](int candidate) { return candidate >= m_first && candidate < m_end; };
    if (isDecoded(row - 1))
        TransformLowPass(row - 1);
    // Rows row - 2 and row - 1 have both passed the low-pass transform now, so the edge between
    // them can overlap. The edge above row - 2 was done a step earlier, except for the first row.
    // Not before this are the first values of row - 2 final and fit for the high-pass transform.
    if (isDecoded(row - 2)) {
        if (m_header.overlap >= 2) {
            if (row - 2 == m_first)
                OverlapLowPass(m_first);
            OverlapLowPass(row - 1);
        }
        TransformHighPass(row - 2);
    }
    if (!isDecoded(row - 3))
        return -1;
    // Also changes the upper blocks of row - 2, which is why that row's high-pass transform comes
    // first. With rows 0 to 4, Step(3) gives 0 and Step(7) gives 4.
    if (m_header.overlap >= 1)
        OverlapSamples(row - 3);
    return row - 3;
}

bool JxrRowPipeline::IsHardAcross(int row) const
{
    const std::vector<int>& starts = m_header.rows.starts;
    // The search relies on ascending starts. Without hard tiles the edges between tiles overlap
    // like those inside of them.
    return row == m_first || row == m_end
        || (m_header.hasHardTiles && std::binary_search(starts.begin(), starts.end(), row));
}

bool JxrRowPipeline::IsHardDown(int column) const
{
    const std::vector<int>& starts = m_header.columns.starts;
    return column == 0 || column == m_header.MacroblockColumns()
        || (m_header.hasHardTiles && std::binary_search(starts.begin(), starts.end(), column));
}

void JxrRowPipeline::TransformLowPass(int row)
{
    for (int channel = 0; channel < m_plane.channels; channel++) {
        const int blocks = m_plane.Blocks(channel);
        const int shift = channel == 0;
        for (int column = 0; column < m_header.MacroblockColumns(); column++) {
            const JxrMacroblock& macroblock = m_plane.At(channel, column, row);
            int32_t* values = macroblock.values;
            values[0] *= JxrStepSize(macroblock.dcQuantiser, m_plane.isScaled, shift);
            const int step = JxrStepSize(macroblock.lpQuantiser, m_plane.isScaled, shift);
            for (int i = 1; i < blocks; i++)
                values[i * 16] *= step;
            if (blocks == 16)
                JxrInverse4x4({ values, 16 });
            else if (blocks == 8)
                JxrInverse2x4(values, 16);
            else
                JxrInverse2x2(values[0], values[16], values[32], values[48]);
            // Scaled luma has this doubling in its step already, through the shift of 1.
            for (int i = 0; m_plane.isScaled && channel && i < blocks; i++)
                values[i * 16] *= 2;
        }
    }
}

void JxrRowPipeline::OverlapLowPass(int row)
{
    for (int channel = 0; channel < m_plane.channels; channel++) {
        if (channel && m_plane.IsSubsampled()) {
            OverlapSmallLowPass(channel, row);
            continue;
        }
        const auto block = [&](int column, int blockRow) -> JxrBlockOf4 {
            // Blocks are missing just at the outer edges, and there IsHardAcross or IsHardDown
            // holds as well.
            const bool exists
                = column >= 0 && column < m_header.MacroblockColumns() && blockRow >= m_first && blockRow < m_end;
            return { exists ? m_plane.At(channel, column, blockRow).values : nullptr, 16 };
        };
        for (int column = 0; column <= m_header.MacroblockColumns(); column++) {
            JxrOverlap4x4(
                { block(column - 1, row - 1), block(column, row - 1), block(column - 1, row), block(column, row) },
                IsHardAcross(row), IsHardDown(column));
        }
    }
}

// Groups of 2x2 blocks: one a macroblock in 4:2:0, two on top of each other in 4:2:2.
void JxrRowPipeline::OverlapSmallLowPass(int channel, int row)
{
    const int blockRows = m_plane.BlockRows(channel);
    const auto sample = [&](int column, int macroblockRow, int index) -> int32_t* {
        const bool exists
            = column >= 0 && column < m_header.MacroblockColumns() && macroblockRow >= m_first && macroblockRow < m_end;
        return exists ? m_plane.At(channel, column, macroblockRow).values + index * 16 : nullptr;
    };
    const int last = 2 * blockRows - 2; // the first block of the lowest row
    for (int column = 0; column <= m_header.MacroblockColumns(); column++) {
        JxrOverlap2x2({ sample(column - 1, row - 1, last + 1), sample(column, row - 1, last),
                          sample(column - 1, row, 1), sample(column, row, 0) },
            IsHardAcross(row), IsHardDown(column));
        // 4:2:2 has an edge inside the macroblock, too, between blocks 2 and 4. It is done along
        // with the edge above the macroblock, and row m_end has no macroblock for it.
        if (blockRows == 4 && row < m_end) {
            JxrOverlap2x2({ sample(column - 1, row, 3), sample(column, row, 2), sample(column - 1, row, 5),
                              sample(column, row, 4) },
                false, IsHardDown(column));
        }
    }
}

void JxrRowPipeline::TransformHighPass(int row)
{
    for (int channel = 0; channel < m_plane.channels; channel++) {
        for (int column = 0; column < m_header.MacroblockColumns(); column++) {
            const JxrMacroblock& macroblock = m_plane.At(channel, column, row);
            const int step = JxrStepSize(macroblock.hpQuantiser, m_plane.isScaled, 1);
            for (int block = 0; block < m_plane.Blocks(channel); block++) {
                int32_t* values = macroblock.values + block * 16;
                // Starts at 1, as the low-pass stage has already made values[0] the block's DC.
                for (int i = 1; i < 16; i++)
                    values[i] *= step;
                JxrInverse4x4({ values, 1 });
            }
        }
    }
}

JxrBlockOf4 JxrRowPipeline::Block(int channel, int blockColumn, int blockRow) const
{
    const int columns = m_plane.BlockColumns(channel);
    const int rows = m_plane.BlockRows(channel);
    if (blockColumn < 0 || blockColumn >= m_header.MacroblockColumns() * columns || blockRow < m_first * rows
        || blockRow >= m_end * rows)
        return { nullptr, 1 };
    // With 4x4 blocks, block column 6 and block row 9 mean macroblock column 1, row 2 and block 1
    // * 4 + 2 = 6.
    const int block = blockRow % rows * columns + blockColumn % columns;
    return { m_plane.At(channel, blockColumn / columns, blockRow / rows).values + block * 16, 1 };
}

void JxrRowPipeline::OverlapSamples(int row)
{
    for (int channel = 0; channel < m_plane.channels; channel++) {
        const int rows = m_plane.BlockRows(channel);
        if (row == m_first)
            OverlapSampleEdge(channel, row * rows);
        // Goes on to the edge below the row, so the next row finds its upper edge done.
        for (int i = 1; i <= rows; i++)
            OverlapSampleEdge(channel, row * rows + i);
    }
}

void JxrRowPipeline::OverlapSampleEdge(int channel, int blockRow)
{
    const int columns = m_plane.BlockColumns(channel);
    const int rows = m_plane.BlockRows(channel);
    // Without the remainder, block row 6 of a channel with 4 a macroblock would pass for the edge
    // above row 1.
    const bool isHardAcross = blockRow % rows == 0 && IsHardAcross(blockRow / rows);
    JxrBlockOf4 blocks[4] = { {}, Block(channel, -1, blockRow - 1), {}, Block(channel, -1, blockRow) };
    for (int column = 0; column <= m_header.MacroblockColumns() * columns; column++) {
        blocks[0] = blocks[1];
        blocks[2] = blocks[3];
        blocks[1] = Block(channel, column, blockRow - 1);
        blocks[3] = Block(channel, column, blockRow);
        JxrOverlap4x4(blocks, isHardAcross, column % columns == 0 && IsHardDown(column / columns));
    }
}
