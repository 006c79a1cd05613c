#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <map>
#include <set>
#include <string>
#include <utility>

// The messages that a member of a group has lately seen: each of its neighbours hands it the same ones. When there are
// too many, those are forgotten first that came from the neighbour that brought most.
class SeenPosts {
public:
    bool IsNew(const std::string& digest, const std::string& from, uint64_t nowMs)
    {
        if (!m_digests.insert(digest).second)
            return false;
        m_times[from].emplace_back(nowMs, digest);
        if (m_digests.size() > kMost)
            ForgetOldest(std::ranges::max_element(m_times, {}, [](const auto& times) { return times.second.size(); }));
        return true;
    }
    void Advance(uint64_t nowMs)
    {
        for (auto times = m_times.begin(); times != m_times.end();) {
            const auto current = times++; // it goes with its last one
            for (size_t left = current->second.size(); left > 0 && current->second.front().first + kLongestMs < nowMs;
                 left--)
                ForgetOldest(current);
        }
    }

private:
    using Times = std::map<std::string, std::deque<std::pair<uint64_t, std::string>>>;

    static constexpr size_t kMost = 10000;
    static constexpr uint64_t kLongestMs = 300000;

    void ForgetOldest(Times::iterator times)
    {
        m_digests.erase(times->second.front().second);
        times->second.pop_front();
        if (times->second.empty())
            m_times.erase(times);
    }

    std::set<std::string> m_digests;
    Times m_times; // of the same, by neighbours, the oldest first
};
