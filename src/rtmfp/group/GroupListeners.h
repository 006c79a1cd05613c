#pragma once

#include "rtmfp/group/GroupEvent.h"

#include <map>
#include <vector>

// What those who hear of a group haven't taken yet. Each hears of everything.
class GroupListeners {
public:
    int Add(std::vector<GroupEvent> first); // its number
    void Remove(int listener) { m_events.erase(listener); }
    void Tell(const GroupEvent& event);
    std::vector<GroupEvent> Take(int listener);
    bool HasEvents() const;
    bool IsFull() const;

private:
    std::map<int, std::vector<GroupEvent>> m_events; // by listeners
    int m_next = 1;
};
