#pragma once

#include "memory/TracedPointer.h"
#include "swf/Geometry.h"

#include <vector>

class CorePlayer;
class DisplayContext;
class SObject;

// Things of guests that move with the mouse, and so lie under it wherever it goes. Nobody clicks them: a page's button
// is meant below a game's crosshair, whatever size that has.
class GuestPointers {
public:
    explicit GuestPointers(DisplayContext& display)
        : m_display(display)
    {
    }

    // The thing, or the outermost around it, that has followed the mouse; null: none.
    SObject* Find(SObject& thing) const;
    bool Have(SObject& thing) const { return Find(thing); }

    // The mouse is about to go on from there.
    void Leave(IntPoint pixel);
    // While a button is held, what it drags follows the mouse, too, and is no pointer.
    void Hold(IntPoint pixel);
    void LetGo(IntPoint pixel);
    void Forget(const SObject& movie); // it goes

private:
    struct Place {
        IntPoint origin; // of the node, in twips of the stage
        IntPoint middle; // of what it shows: some draw their pointer anew in each place
        bool hasMiddle;
        bool followed;
    };

    void LookAgain(IntPoint pixel);
    bool Follows(int node) const;

    DisplayContext& m_display;
    TracedList<SObject> m_nodes; // of guests
    std::vector<Place> m_places; // where each was while the mouse was at m_mouse
    std::vector<Place> m_newPlaces;
    IntPoint m_mouse; // in pixels
    bool m_isHeld = false;
};
