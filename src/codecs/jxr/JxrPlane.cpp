/*
 * Holds the macroblocks of a few rows for each channel, with the records in one array and their
 * values in another. Rows share these places in turn, so a row has to be used up before a later
 * one is put there.
 */
#include "codecs/jxr/JxrPlane.h"
#include "memory/FixedSizeHeap.h"

#include <cstring>

JxrPlane::~JxrPlane()
{
    for (int channel = 0; channel < kJxrMaxChannels; channel++) {
        FixedFree(m_macroblocks[channel]);
        FixedFree(m_values[channel]);
    }
}

JxrStatus JxrPlane::Allocate(int columns, int rowsKept)
{
    m_columns = columns;
    m_rowsKept = rowsKept;
    const size_t count = size_t(columns) * size_t(rowsKept);
    for (int channel = 0; channel < channels; channel++) {
        const size_t values = size_t(Blocks(channel)) * 16;
        if (count * values * sizeof(int32_t) > UINT32_MAX)
            return kJxrNoMemory;
        m_macroblocks[channel]
            = static_cast<JxrMacroblock*>(FixedNewArray(count, sizeof(JxrMacroblock), kZeroFill | kMayFail));
        m_values[channel] = static_cast<int32_t*>(FixedNewArray(count * values, sizeof(int32_t), kZeroFill | kMayFail));
        if (!m_macroblocks[channel] || !m_values[channel])
            return kJxrNoMemory;
        // Values of neighbouring macroblocks follow each other without gaps, which lets ClearRow
        // wipe a row of a channel with a single memset.
        for (size_t i = 0; i < count; i++)
            m_macroblocks[channel][i].values = m_values[channel] + i * values;
    }
    return kJxrOk;
}

void JxrPlane::ClearRow(int row)
{
    for (int channel = 0; channel < channels; channel++) {
        const size_t bytes = size_t(m_columns) * size_t(Blocks(channel)) * 16 * sizeof(int32_t);
        memset(At(channel, 0, row).values, 0, bytes);
    }
}
