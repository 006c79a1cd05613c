#pragma once

#include "memory/CharString.h"
#include "player/input/KeyEventRecord.h"
#include "swf/Geometry.h"

#include <cstdint>

class SObject;
class VMObject;

// A drag of a display object by the mouse or by a touch point.
struct DragState {
    SObject* node = nullptr;
    IntPoint start;     // the pointer, in the space of the node's parent
    IntPoint offset;    // from the pointer to the node's origin
    IntRect constraint; // twips, in the same space; empty: none
    int touchPointId = -1;
    bool lockCenter = false;
};

// A picture that follows the mouse outside of the window, too.
struct MouseTrailer {
    SObject* node = nullptr; // null: none
    IntPoint place;          // from the cursor; of the screen when it is fixed
    bool isFixed = false;
    int transparency = 0; // 255: nothing shows
};

// What a player knows of its mouse, touch points, keys and menu.
struct InputState {
    KeyEventRecord keyRecord;        // the last key
    int mouseState = 0;              // 1 down, 0 up, -1 outside
    uint8_t mouseButtonDown[3] = {}; // left, middle, right
    IntPoint mousePosition;          // pixels of the window
    bool mapTouchToMouse = true;
    bool insertMode = true; // of text fields

    DragState drag;
    MouseTrailer trailer;
    static constexpr int kMaxTouchDrags = 16;
    DragState touchDrags[kMaxTouchDrags];
    int touchDragCount = 0;

    // Of the buttons
    SObject* overNode = nullptr;
    SObject* overText = nullptr; // a field
    SObject* pressedNode = nullptr;

    // Of the events of SL3
    SObject* mouseOverTarget = nullptr;
    SObject* mouseDownTarget = nullptr;
    SObject* touchDownTarget = nullptr;
    SObject* rightDownTarget = nullptr;
    SObject* middleDownTarget = nullptr;
    SObject* lastClickTarget = nullptr;
    double lastClickTime = 0;
    VMObject* supportedGestures = nullptr;

    // Cursor
    bool cursorHidden = false;
    bool hidePending = false;
    bool hideBlock = false;
    int cursorType = 0; // that content chose; 0 and 5: what lies under the mouse decides

    // The link that the menu on the screen is about
    CharString menuLinkUrl;
    CharString menuLinkTarget;
    SObject* menuOwner = nullptr;
    IntPoint menuPoint; // where it was opened, in pixels of the window
};
