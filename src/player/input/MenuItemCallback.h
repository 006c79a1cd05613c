#pragma once

#include "memory/Collector.h"

// What happens when the user picks an item of the right-click menu. Its maker hands its reference
// on with the item.
class MenuItemCallback : public CountedGCObject {
public:
    virtual bool Invoke(bool user) = 0; // false: nothing was done
};
