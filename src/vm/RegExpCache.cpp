#include "vm/RegExpCache.h"

#include "vm/String.h"

#include <algorithm>
#include <iterator>

constexpr uint64_t kTrialUses = 1000; // before the cache judges whether it pays
constexpr uint64_t kSingleUsesPerReuse = 10;

RegExpCache::Entry& RegExpCache::lookup(const String* pattern, const String* options, bool& hit)
{
    hit = false;
    if (m_disabled)
        return m_entries[0]; // serves as scratch
    for (Entry& entry : m_entries) {
        if (entry.pattern != pattern || entry.options != options)
            continue;
        entry.lastUse = ++m_clock;
        entry.uses++;
        hit = true;
        return entry;
    }

    Entry& victim = *std::min_element(std::begin(m_entries), std::end(m_entries),
        [](const Entry& a, const Entry& b) { return a.lastUse < b.lastUse; });
    if (victim.uses == 1)
        m_singleUses++;
    else if (victim.uses > 1)
        m_reuses += victim.uses - 1;
    if (m_clock > kTrialUses && m_singleUses > kSingleUsesPerReuse * m_reuses)
        m_disabled = true;
    releaseEntry(victim);
    victim.lastUse = ++m_clock;
    victim.uses = 1;
    return victim;
}

bool RegExpCache::contains(const String* pattern, const String* options) const
{
    return !m_disabled && std::any_of(std::begin(m_entries), std::end(m_entries), [&](const Entry& entry) {
        return entry.pattern == pattern && entry.options == options;
    });
}

void RegExpCache::reset()
{
    for (Entry& entry : m_entries)
        releaseEntry(entry);
    m_clock = m_singleUses = m_reuses = 0;
    m_disabled = false;
}

void RegExpCache::releaseEntry(Entry& entry)
{
    entry.pattern = nullptr;
    entry.options = nullptr;
    entry.compiled = nullptr;
    entry.lastUse = 0;
    entry.uses = 0;
}
