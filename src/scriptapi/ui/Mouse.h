#pragma once

#include "memory/CharString.h"
#include "scriptapi/PlayerObjects.h"

class ArrayObject;

// A cursor made of bitmaps.
struct DrawnCursor : FixedObject {
    ~DrawnCursor() { FixedFree(handles); }

    DrawnCursor* next = nullptr;
    CharString name;
    void** handles = nullptr; // the system's, one for each bitmap
    int count = 0;
    double pictureTime = 0; // ms that each is shown
    double start = 0;
};

class MouseClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;
    ~MouseClass() override;

    void hide();
    void show();
    String* get_cursor();
    void set_cursor(String* name);
    void _register(String* name, ArrayObject* pictures, double hotX, double hotY, double frameRate);
    void unregisterCursor(String* name);

private:
    DrawnCursor** find(const String* name); // the link to it; that to null without one
    void showNow();
    bool isDrawn() const;
    void setCurrent(DrawnCursor* cursor);

    class Animation;

    DrawnCursor* m_cursors = nullptr; // owned
    DrawnCursor* m_current = nullptr;
    uint32_t m_choices = 0; // an animation ends with the next one
};
