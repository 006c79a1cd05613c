#pragma once

#include "WindowCalls.h"

#include <cstddef>

// One call of a script may compute for seconds, and the window must answer meanwhile (player/WindowAnswer.h). So a
// native that goes over millions of pixels, bytes or items asks here in its outer loop.
//
// What is half-done there must be its own: a menu is shown in the pause, objects may be collected, and the
// stage may get another size. No script runs, and nothing is painted.
class NativePause {
public:
    using Giver = void (*)();

    static void SetGiver(Giver giver); // by the host, on its main thread; null: nobody gives anything

    // At the price of a load while the user wants nothing. True when the program ends: whoever can leaves at once,
    // and so will the script. Threads beside the main one only hear of that.
    static bool Take() { return WaitingWindowCalls() && TakeNow(); }

    // For a call that can't ask, such as one of a library's: it works on another thread meanwhile. It may use
    // no collected memory but what the caller holds, and neither throws nor leaves by a jump. The size is that of what
    // it works on, in bytes: small work stays on this thread.
    template <class Work> static void WaitFor(size_t size, Work work)
    {
        constexpr size_t kSoonDone = 0x40000;
        if (size < kSoonDone)
            work();
        else
            WaitForThread([](void* record) { (*static_cast<Work*>(record))(); }, &work);
    }

private:
    static void WaitForThread(void (*work)(void* record), void* record);
    static bool TakeNow();
};
