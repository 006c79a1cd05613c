#pragma once

#include "memory/PageHeap.h"
#include "runtime/PlayerTrace.h"

#include <cstdlib>

// For fuzz targets: there is a heap, and no word about what is wrong with the input.
class Quietly {
public:
    Quietly()
    {
        if (!PageHeap::Get())
            PageHeap::Create();
        SetTraceSink([](const char*) { return true; });
    }
    ~Quietly() { SetTraceSink(nullptr); }
};

inline void Check(bool condition)
{
    if (!condition)
        abort();
}
