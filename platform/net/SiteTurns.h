#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <utility>

// What several sites have queued for one that does it piece by piece: they take turns, so that nobody waits for the
// thousands of another. A site's own things keep their order.
template <class Site, class Thing> class SiteTurns {
public:
    void Add(const Site& site, Thing thing)
    {
        uint64_t& turn = m_lastTurns[site];
        turn = std::max(turn + 1, m_turn);
        m_waiting.emplace(turn, std::move(thing));
    }

    bool IsEmpty() const { return m_waiting.empty(); }
    Thing& Next() { return m_waiting.begin()->second; }
    Thing TakeNext()
    {
        const auto next = m_waiting.begin();
        m_turn = next->first;
        Thing thing = std::move(next->second);
        m_waiting.erase(next);
        if (m_waiting.empty())
            m_lastTurns.clear();
        return thing;
    }

private:
    std::multimap<uint64_t, Thing> m_waiting; // by turn
    std::map<Site, uint64_t> m_lastTurns;     // that each site has taken
    uint64_t m_turn = 0;
};
