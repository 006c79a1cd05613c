#pragma once

#include "memory/ScriptString.h"

#include <cstdint>

// An interned string: equal names are the same object. Each knows its case-folded
// form, so names compare by identity whether letter case counts or not.
class ScriptName : public ScriptString {
public:
    ScriptName* Folded() const { return m_folded; }
    uint32_t Hash() const { return m_hashLow | m_hashHigh << 16; }
    bool IsPath() const { return m_isPath; } // holds a ".", "/" or ":"
    bool BeginsWithUnderscore() const { return m_length > 0 && static_cast<const char16_t*>(m_content)[0] == '_'; }

private:
    friend class NameTable;

    ScriptName* m_folded; // itself, when it holds no capital
    // Of the units, in halves: the collector would take a whole hash for an address and keep
    // whatever lies there.
    uint32_t m_hashLow;
    uint32_t m_hashHigh;
    bool m_isPath;
};
