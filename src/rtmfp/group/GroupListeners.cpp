/*
 * Keeps a queue for each listener, and beside it the bytes that each neighbour has caused there.
 * Tell copies an event into all queues, Take empties one.
 */
#include "rtmfp/group/GroupListeners.h"

#include <algorithm>
#include <utility>

int GroupListeners::Add(std::vector<GroupEvent> first)
{
    m_waiting[m_next].events = std::move(first);
    return m_next++;
}

void GroupListeners::Tell(const GroupEvent& event)
{
    // So that events without a value count, too: 10486 of them exceed the 2 MiB of HasEnoughFrom.
    constexpr size_t kEventCost = 200; // beside its value
    for (auto& [listener, waiting] : m_waiting) {
        waiting.events.push_back(event);
        if (!event.from.empty())
            waiting.bytes[event.from] += event.value.size() + kEventCost;
    }
}

std::vector<GroupEvent> GroupListeners::Take(int listener)
{
    const auto waiting = m_waiting.find(listener);
    // Events and byte counts go together, which lets held-up neighbours go on. The listener stays
    // registered.
    return waiting == m_waiting.end() ? std::vector<GroupEvent>() : std::exchange(waiting->second, {}).events;
}

bool GroupListeners::HasEvents() const
{
    return std::ranges::any_of(m_waiting, [](const auto& waiting) { return !waiting.second.events.empty(); });
}

bool GroupListeners::HasEnoughFrom(const std::string& peerId) const
{
    constexpr size_t kMostBytes = 2 << 20;
    return std::ranges::any_of(m_waiting, [&](const auto& waiting) {
        const auto bytes = waiting.second.bytes.find(peerId);
        return bytes != waiting.second.bytes.end() && bytes->second > kMostBytes;
    });
}
