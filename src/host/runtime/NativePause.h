#pragma once

#include "WindowCalls.h"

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

private:
    static bool TakeNow();
};
