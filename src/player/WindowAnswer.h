#pragma once

#include <utility>

class CorePlayer;

// What belongs to the window itself (WindowCalls.h) the user also gets while a script runs for long: its
// menu, and the way out of the full screen. The host gives it in the middle of the script. Meanwhile no other
// script runs, and nothing is painted. What scripts should hear of and what the user chose follow afterwards.
//
// Main thread only.
class WindowAnswer {
public:
    using Giver = void (*)(CorePlayer& player);

    static void SetGiver(Giver giver) { s_giver = giver; } // once, by the host
    static void Give(CorePlayer& player)                   // between two instructions
    {
        if (!s_giver || std::exchange(s_isGiven, true))
            return;
        s_giver(player);
        s_isGiven = false;
    }
    static bool IsGiven() { return s_isGiven; }

private:
    static inline Giver s_giver = nullptr;
    static inline bool s_isGiven = false;
};
