#pragma once

#include "memory/TracedPointer.h"
#include "swf/Geometry.h"

#include <cstdint>

class DisplayContext;
class SObject;

// What a thing changes of the window as it is shown: nothing when it is clear, hidden, not painted yet, or looks just
// like what lies below it. It is divided into cells, as many in a small window as in a large one.
class SeenParts {
public:
    SeenParts() = default;
    // Without the others, which lie in the thing and count for themselves. Of the whole thing, or within a part of the
    // window.
    SeenParts(
        DisplayContext& display, SObject& thing, const TracedList<SObject>& others, const IntRect* within = nullptr);

    bool IsGivenUp() const { return m_isGivenUp; }                   // the thing takes too long to paint
    bool AreToCome() const { return m_areToCome && !AreAnywhere(); } // the next frame shows the first of them

    // People click between the strokes of a word and into a frame. So something has to show at about the same height as
    // the pixel, and something at about the same side, but not just anywhere. Nobody aims at a dot from afar, so both
    // need as many pixels as may lie between.
    bool AreAround(IntPoint pixel) const { return AreWithin(kCells / 4, pixel); }
    bool AreAt(IntPoint pixel) const { return AreWithin(1, pixel); }
    bool AreAnywhere() const;

private:
    static constexpr int kCells = 16; // across, and as many down

    bool AreWithin(int reach, IntPoint pixel) const; // in cells

    bool m_isGivenUp = false;
    bool m_areToCome = false;
    IntRect m_bounds; // in pixels of the window; empty: nothing of it lies there
    int m_inRows[kCells] = {}; // how many pixels show
    int m_inColumns[kCells] = {};
};

// Whether people see a field of the page there, though a guest's thing covers it: above and below it, the page still
// shows what it would show without guests.
bool IsFormSeenAround(DisplayContext& display, SObject& field, SObject& cover, const TracedList<SObject>& guests);
