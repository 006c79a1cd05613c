#pragma once

#include "textengine/engine/Status.h"

// The player's heap as the engine wants it: without memory it answers null and never
// aborts. Any thread.
tle_allocator* tle_heap_allocator();
