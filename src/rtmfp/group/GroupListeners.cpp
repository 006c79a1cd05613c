#include "rtmfp/group/GroupListeners.h"

#include <algorithm>
#include <utility>

int GroupListeners::Add(std::vector<GroupEvent> first)
{
    m_events[m_next] = std::move(first);
    return m_next++;
}

void GroupListeners::Tell(const GroupEvent& event)
{
    for (auto& [listener, events] : m_events)
        events.push_back(event);
}

std::vector<GroupEvent> GroupListeners::Take(int listener)
{
    const auto events = m_events.find(listener);
    return events == m_events.end() ? std::vector<GroupEvent>() : std::exchange(events->second, {});
}

bool GroupListeners::HasEvents() const
{
    return std::ranges::any_of(m_events, [](const auto& events) { return !events.second.empty(); });
}

bool GroupListeners::IsFull() const
{
    constexpr size_t kMostBytes = 16 << 20;
    constexpr size_t kEventCost = 200; // beside its value
    size_t bytes = 0;
    for (const auto& [listener, events] : m_events) {
        for (const GroupEvent& event : events)
            bytes += event.value.size() + kEventCost;
    }
    return bytes > kMostBytes;
}
