#pragma once

#include "memory/CharString.h"
#include "player/input/MenuCommands.h"
#include "swf/Geometry.h"

class CorePlayer;
class SObject;

// Each "&" shows itself, and marks no key.
CharString AsMenuText(const char* text);

// The right-click menu: what it offers, and what its commands do.
class ContextMenu {
public:
    explicit ContextMenu(CorePlayer& player)
        : m_player(player)
    {
    }

    void ShowContextMenu(int x, int y);
    void DoMenuCommand(int command); // a MenuCommand
    MenuItemState GetMenuState(int command);
    // As it may be shown; empty for one that imitates a command of the player's, or was accepted before.
    CharString FilterMenuCaption(const char* caption, const CharString* accepted, int acceptedCount);

    // The link that the menu on the screen is about
    CharString menuLinkUrl;
    CharString menuLinkTarget;
    SObject* menuOwner = nullptr;
    IntPoint menuPoint; // where it was opened, in pixels of the window

private:
    bool CanEdit(int command) const;

    CorePlayer& m_player;
};
