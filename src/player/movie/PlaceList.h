#pragma once

#include "player/movie/PlaceInfo.h"

#include <map>

// The children that a timeline wants at some frame, by depth: what its placement and
// removal tags add up to without being played.
class PlaceList {
public:
    struct Child {
        PlaceInfo place; // all that tags on the way gave
        // It stands there now, and the tags change it. Otherwise it is to be made.
        bool isPresent = false;
    };

    const Child* Find(int depth) const;
    // The next one above a depth; null: there is none. With -1 the walk through all begins.
    const Child* Above(int depth) const;

    void AddPresent(int depth, uint16_t characterId, int placeFrame);
    // By the rules that hold for placing.
    void Place(const PlaceInfo& place);
    void Remove(int depth) { m_children.erase(depth); }

private:
    std::map<int, Child> m_children;
};
