#pragma once

#include "scriptapi/PlayerObjects.h"

#include <map>
#include <memory>
#include <string>
#include <vector>

class ArrayObject;

// A cursor made of bitmaps.
struct DrawnCursor {
    ~DrawnCursor();

    std::string name;
    std::vector<void*> handles; // the system's, one for each bitmap
    double pictureTime = 0;     // ms that each is shown
    double start = 0;
};

class MouseClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    void hide();
    void show();
    String* get_cursor();
    void set_cursor(String* name);
    void _register(String* name, ArrayObject* pictures, double hotX, double hotY, double frameRate);
    void unregisterCursor(String* name);

private:
    void showNow();
    bool isDrawn() const;
    void choose(int type, std::shared_ptr<const DrawnCursor> drawn);

    class Animation;

    std::map<std::string, std::shared_ptr<const DrawnCursor>> m_cursors; // by name
    std::shared_ptr<DrawnCursor> m_unfinished;    // held here, since an error runs no destructors
    std::shared_ptr<const DrawnCursor> m_current; // which may have another of its name beside it by now
    uint32_t m_choices = 0;                       // an animation ends with the next one
};
