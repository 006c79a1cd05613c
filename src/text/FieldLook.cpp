#include "text/FieldLook.h"

#include <algorithm>
#include <cstring>

void FieldLook::Rows::Add(const Rows& other)
{
    top = std::min(top, other.top);
    bottom = std::max(bottom, other.bottom);
}

void FieldLook::Add(uint64_t value)
{
    constexpr uint64_t kOdd = 0x9e3779b97f4a7c15;
    uint64_t& digest = m_lines.Last().digest;
    digest = (digest ^ value) * kOdd;
    digest ^= digest >> 29;
}

void FieldLook::Add(const char16_t* text, int count)
{
    Add(uint64_t(count));
    for (int i = 0; i < count; i += 4) {
        uint64_t units = 0;
        std::memcpy(&units, text + i, sizeof(char16_t) * size_t(std::min(count - i, 4)));
        Add(units);
    }
}

void FieldLook::Add(const IntRect& rect)
{
    Add(uint64_t(uint32_t(rect.xmin)) << 32 | uint32_t(rect.xmax));
    Add(uint64_t(uint32_t(rect.ymin)) << 32 | uint32_t(rect.ymax));
    Cover({ rect.ymin, rect.ymax });
}

void FieldLook::Cover(const Rows& rows)
{
    m_lines.Last().rows.Add(rows);
}

int FieldLook::CountIn(const Rows& rows) const
{
    return int(
        std::count_if(m_lines.begin(), m_lines.end(), [&rows](const Line& line) { return line.rows.Touches(rows); }));
}

PlainArray<FieldLook::Rows> FieldLook::CompareLines(const FieldLook& other) const
{
    PlainArray<Rows> changed;
    bool isNext = false; // to one that differs, too
    for (int i = 0; i < std::max(m_lines.Count(), other.m_lines.Count()); i++) {
        const Line here = i < m_lines.Count() ? m_lines[i] : Line();
        const Line there = i < other.m_lines.Count() ? other.m_lines[i] : Line();
        const bool differs = here.digest != there.digest;
        if (differs && !isNext)
            changed.Add({});
        if (differs) {
            changed.Last().Add(here.rows);
            changed.Last().Add(there.rows);
        }
        isNext = differs;
    }
    return changed;
}
