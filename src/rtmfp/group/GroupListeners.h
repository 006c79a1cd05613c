#pragma once

#include "rtmfp/group/GroupEvent.h"

#include <cstddef>
#include <map>
#include <string>
#include <vector>

// The events of a group that its listeners haven't taken yet. Each listener gets all of them.
class GroupListeners {
public:
    int Add(std::vector<GroupEvent> first); // its number
    void Remove(int listener) { m_waiting.erase(listener); }
    void Tell(const GroupEvent& event);
    std::vector<GroupEvent> Take(int listener);
    bool HasEvents() const;
    // So many events that this neighbour caused wait that the neighbour has to wait, too. The others don't.
    bool HasEnoughFrom(const std::string& peerId) const;

private:
    struct Waiting {
        std::vector<GroupEvent> events;
        std::map<std::string, size_t> bytes; // by neighbours
    };

    std::map<int, Waiting> m_waiting; // by listeners
    int m_next = 1;
};
