#pragma once

class CorePlayer;
class MenuItemCallback;
class SObject;
class ScriptObject;
class VMObject;

// What the items of the right-click menu do: a command of the player, the onSelect function
// of an SL1 or SL2 item, the event of an SL3 one.
MenuItemCallback* MakeMenuCommandCallback(CorePlayer& player, int command);
MenuItemCallback* MakeScriptMenuItemCallback(
    CorePlayer& player, ScriptObject* item, ScriptObject* target, ScriptObject* onSelect);
MenuItemCallback* MakeMenuEventCallback(CorePlayer& player, VMObject* item, SObject* mouseTarget, SObject* owner);
