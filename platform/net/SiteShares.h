#pragma once

#include <cstdint>
#include <map>
#include <optional>

// How much each site may have of something that all sites share and that has a limit: sounds, connections,
// cookies.
//
// A site is whatever the table tells sites by. The empty one (Site()) is that of the opened movie: it always finds
// room, and nothing of its own goes for others. Every other site holds half at most. Where something must go, the site
// that holds most gives it.
//
//   SiteShares<std::string> shares(kMostThings);
//   for (const Thing& thing : things)
//       shares.Add(thing.site);
//   while (const std::optional<std::string> giver = shares.FindGiver(site)) {
//       ... drop what that site has used least, or refuse when it is the asking site itself
//       shares.Remove(*giver);
//   }
template <class Site> class SiteShares {
public:
    explicit SiteShares(int64_t most)
        : m_most(most)
    {
    }

    void Add(const Site& site, int64_t size = 1)
    {
        m_held[site] += size;
        m_total += size;
    }
    void Remove(const Site& site, int64_t size = 1) { Add(site, -size); }

    int64_t Held(const Site& site) const
    {
        const auto found = m_held.find(site);
        return found == m_held.end() ? 0 : found->second;
    }

    // The site that has to give something back before this one may have so much more; nothing:
    // there is room.
    std::optional<Site> FindGiver(const Site& site, int64_t size = 1) const
    {
        const bool isOpened = site == Site();
        const int64_t own = Held(site);
        if (!isOpened && own + size > m_most / 2)
            return site;
        if (m_total + size <= m_most)
            return {};
        Site giver = site;
        // Only a site that has nothing may even out, or two sites would take the last place from each other
        // for ever.
        int64_t largest = isOpened || own == 0 ? 0 : own + size;
        for (const auto& [other, held] : m_held) {
            if (other != Site() && held > largest) {
                giver = other;
                largest = held;
            }
        }
        return giver;
    }

private:
    const int64_t m_most;
    int64_t m_total = 0;
    std::map<Site, int64_t> m_held;
};
