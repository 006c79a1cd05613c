#pragma once

#include "windef.h"

// Multimedia timers.

using MMRESULT = UINT;

constexpr MMRESULT TIMERR_NOERROR = 0;
constexpr MMRESULT TIMERR_NOCANDO = 97;

constexpr UINT TIME_ONESHOT = 0x0000;
constexpr UINT TIME_PERIODIC = 0x0001;
constexpr UINT TIME_CALLBACK_FUNCTION = 0x0000;

struct TIMECAPS {
    UINT wPeriodMin;
    UINT wPeriodMax;
};
using LPTIMECAPS = TIMECAPS*;

using LPTIMECALLBACK = void(CALLBACK*)(UINT timer, UINT message, DWORD_PTR user, DWORD_PTR, DWORD_PTR);

// Milliseconds of a clock that never goes back, the same as GetTickCount().
DWORD WINAPI timeGetTime();
MMRESULT WINAPI timeGetDevCaps(LPTIMECAPS capabilities, UINT size);
MMRESULT WINAPI timeBeginPeriod(UINT period);
MMRESULT WINAPI timeEndPeriod(UINT period);

// Calls back on a thread of its own; answers the timer's number, 0 on failure.
MMRESULT WINAPI timeSetEvent(UINT delay, UINT resolution, LPTIMECALLBACK callback, DWORD_PTR user, UINT flags);
// Returns when the callback is not running any more, except from inside one.
MMRESULT WINAPI timeKillEvent(UINT timer);
