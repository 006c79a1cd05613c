#pragma once

#include "windef.h"

// In units of 100 ns, without the time in which the machine slept.
BOOL WINAPI QueryUnbiasedInterruptTime(ULONGLONG* time);
