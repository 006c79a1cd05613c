#pragma once

#include "player/movie/PlaceInfo.h"

// The children that a timeline wants at some frame, by depth: what its placement and
// removal tags add up to without being played.
class PlaceList {
public:
    struct Child {
        PlaceInfo place; // all that tags on the way gave
        // It stands there now, and the tags change it. Otherwise it is to be made.
        bool isPresent = false;
    };

    PlaceList() = default;
    ~PlaceList();
    PlaceList(const PlaceList&) = delete;
    PlaceList& operator=(const PlaceList&) = delete;

    int Count() const { return m_count; }
    const Child& At(int index) const { return m_children[index]; }
    const Child* Find(int depth) const;

    void AddPresent(int depth, uint16_t characterId, int placeFrame);
    // By the rules that hold for placing.
    void Place(const PlaceInfo& place);
    void Remove(int depth);

private:
    int FindIndex(int depth) const; // of the first child not above it
    Child& Insert(int index);

    Child* m_children = nullptr;
    int m_count = 0;
    int m_capacity = 0;
};
