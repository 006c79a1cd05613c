#pragma once

#include "memory/CharString.h"

class MenuItemCallback;
class VMObject;

struct CustomMenuItem {
    VMObject* item;
    CharString caption;
    bool separatorBefore, enabled, visible;
};

struct PopupMenuItem {
    CharString caption;
    bool separator, enabled, checked;
    MenuItemCallback* callback; // null: the player's own command
    int command = -1;
};
