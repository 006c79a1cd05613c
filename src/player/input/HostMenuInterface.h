#pragma once

#include "memory/Collector.h"

class HostMenuInterface;
class StageHostHooks;
class VMObject;

// Hears that an item was chosen: by the user, or by a script. The menus of an installed program would derive
// from it.
class MenuSelectHandler {
public:
    virtual ~MenuSelectHandler() = default;
    virtual void Select(bool byUser) = 0;
};

// One item of a menu of the system, as scripts handle it. Those of an installed program would call what
// nobody calls here.
class HostMenuItemInterface : public CountedGCObject {
public:
    virtual HostMenuInterface* GetMenu() = 0; // that holds it, or null
    virtual bool IsSeparator() = 0;
    virtual bool IsEnabled() = 0;
    virtual void SetEnabled(bool enabled) = 0;
    virtual bool IsChecked() = 0;
    virtual void SetChecked(bool checked) = 0;
    virtual const char* GetLabel() = 0; // UTF-8
    virtual void SetLabel(const char* label) = 0;
    virtual VMObject* GetData() = 0; // the script's own, as it likes
    virtual void SetData(VMObject* data) = 0;
    virtual HostMenuInterface* GetSubmenu() = 0;
    virtual void SetSubmenu(HostMenuInterface* menu) = 0;
    virtual void Select(bool byUser) = 0;

    // Lives as long as the item; null: nobody listens.
    MenuSelectHandler* selectHandler = nullptr;
};

// A menu of the system. It mirrors what is done to it and its items at once. Scripts of an installed program
// would call what nobody calls here.
class HostMenuInterface : public CountedGCObject {
public:
    virtual HostMenuInterface* GetParentMenu() = 0;
    virtual int GetItemCount() = 0;
    virtual bool AddItemAt(HostMenuItemInterface* item, int index) = 0; // the item leaves its menu first
    virtual HostMenuItemInterface* GetItemAt(int index) = 0;            // null past the end
    virtual HostMenuItemInterface* RemoveItemAt(int index) = 0;         // null past the end
    // Shows it at a pixel of the stage's window until the user has chosen.
    virtual bool Display(StageHostHooks* stage, double x, double y) = 0;
};
