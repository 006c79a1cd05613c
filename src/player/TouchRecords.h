#pragma once

#include <cstdint>

struct TouchRecord {
    uint8_t phases = 1; // 1 every contact, 2 it begins, 4 it ends
    int32_t touchPointId;
    uint8_t isPrimary;
    float stageX, stageY; // twips; pixels of the window until the player sends it on
    float width, height;  // of the contact
    float pressure;
};

struct GestureRecord {
    const char* type;       // of the event: "gestureZoom" ...
    uint8_t phases;         // 1 update, 2 begin, 4 end, 8 all
    int32_t stageX, stageY; // twips; pixels of the window until the player sends it on
    uint8_t isTransform;
    float scaleX, scaleY;
    float offsetX, offsetY; // of a press-and-tap gesture: its tap point
    float rotation;
};
