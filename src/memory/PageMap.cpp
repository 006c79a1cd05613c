/*
 * Holds the page map, zeroed at start: every page begins as foreign.
 */
#include "memory/PageMap.h"

uint32_t pageMap[1 << 20];
