#pragma once

#include "swf/Geometry.h"
#include "text/FieldSelection.h"

#include <cstdint>

class CorePlayer;
enum class MouseStep;
class RichEdit;

// What the mouse selects in a field, and the links that it clicks.
class FieldMouse {
public:
    explicit FieldMouse(RichEdit& field)
        : m_field(field)
    {
    }

    bool Handle(int x, int y, MouseStep step, int clickCount); // runs scripts; twips of the node
    bool IsSelecting() const { return m_state.isSelecting; }
    void Forget() { m_state = State(); } // what it has pressed
    // Each frame: the text goes on moving under a selection whose mouse rests outside.
    static bool FollowResting(CorePlayer& player);

private:
    struct State {
        bool isDown = false;
        bool isSelecting = false;
        bool wasInSelection = false; // the press: the caret waits for the release
        int anchor = 0;              // character
        int unit = 0;                // 0 characters, 1 words, 2 paragraphs
        int clickCount = 0;
        uint32_t pressMs = 0;
        uint32_t scrollMs = 0;
        IntPoint press; // as they came
        IntPoint last;
    };

    FieldSelection::CaretPlace PlaceAtPoint(IntPoint point);
    void SelectUnits(int from, int to);
    void Press(IntPoint point, int clickCount);
    void Drag(IntPoint point);
    bool EndsComposition(IntPoint point);

    RichEdit& m_field;
    State m_state;
};
