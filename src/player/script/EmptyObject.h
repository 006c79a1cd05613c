#pragma once

#include "vm/Toplevel.h"
#include "vm/VMObject.h"

// A plain SL3 object in the object's toplevel: what events carry as their info.
inline VMObject* CreateEmptySLVM2Object(const VMObject* object)
{
    return object->toplevel()->newPlainObject();
}
