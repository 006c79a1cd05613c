/*
 * Builds a prefix code from each table and reads signed changes: with a range of 12, symbols 0 to
 * 24 become -12 to 12. The tables are kept by address and must outlive the object.
 */
#pragma once

#include "codecs/PrefixCode.h"
#include "codecs/sbr/SbrTables.h"

// The codes of changes, ready to read.
template <int N> class SbrCodes {
public:
    explicit SbrCodes(const SbrCodeTable (&tables)[N])
        : m_tables(tables)
    {
        m_codes.reserve(N);
        for (const SbrCodeTable& table : tables)
            m_codes.emplace_back(table.codes, 2 * table.range + 1);
    }

    int Read(BitReader& reader, int codebook) const
    {
        return m_codes[codebook].Read(reader) - m_tables[codebook].range;
    }

private:
    const SbrCodeTable* m_tables;
    std::vector<PrefixCode> m_codes;
};
