#pragma once

#include <cstdint>
#include <deque>
#include <set>
#include <string>
#include <utility>

// The messages that a member of a group has lately seen: each of its neighbours hands it the same ones.
class SeenPosts {
public:
    bool IsNew(const std::string& messageId, uint64_t nowMs)
    {
        if (!m_ids.insert(messageId).second)
            return false;
        m_times.emplace_back(nowMs, messageId);
        if (m_times.size() > kMost)
            ForgetOldest();
        return true;
    }
    void Advance(uint64_t nowMs)
    {
        while (!m_times.empty() && m_times.front().first + kLongestMs < nowMs)
            ForgetOldest();
    }

private:
    static constexpr size_t kMost = 10000;
    static constexpr uint64_t kLongestMs = 300000;

    void ForgetOldest()
    {
        m_ids.erase(m_times.front().second);
        m_times.pop_front();
    }

    std::set<std::string> m_ids;
    std::deque<std::pair<uint64_t, std::string>> m_times; // the same, the oldest first
};
