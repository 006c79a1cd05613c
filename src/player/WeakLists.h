#pragma once

#include "vm/Lists.h"

// Finds the object's entry and takes it out; false when there is none.
template <class T> bool RemoveFromWeakList(WeakList<T>& list, const T* object)
{
    const int index = list.indexOf(object);
    if (index >= 0)
        list.removeAt(uint32_t(index));
    return index >= 0;
}

// Appends the objects that are still alive, in their order.
template <class T, class Output> void CopyLiveEntries(const WeakList<T>& list, Output& out)
{
    for (uint32_t i = 0; i < list.length(); i++) {
        if (T* object = list.at(i))
            out.add(object);
    }
}
