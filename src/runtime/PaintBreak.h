#pragma once

#include "WindowCalls.h"

#include <atomic>

// Painting may take long, and the window must answer meanwhile. When the user calls for something of the
// window itself (WindowCalls.h), the painting of a frame is given up, and begins again once the user has
// got it. Until a picture is whole the last one stays to be seen. Calls that follow each other at once are
// answered later and later, so that there are pictures meanwhile.
//
// Nothing else runs in the middle of it: no message, no script, no other work of the main thread.
class PaintBreak {
public:
    // For a frame, on the main thread: the calls that it gives way to. mostMs: how long it may take, in place of the
    // usual limit for frames.
    static void Begin(unsigned calls, uint64_t mostMs = 0);
    static bool End();       // true when it was given up
    static void EndThread(); // that looks at the time: the program ends. Another frame begins it anew

    // To be asked at cheap places by all code that paints, on any thread: whether to leave at once, whatever
    // is unfinished. It stays true until the frame's end. Outside of frames only the end of the program
    // counts.
    static bool IsDue()
    {
        return s_isGivenUp.load(std::memory_order_relaxed)
            || (WaitingWindowCalls() & s_calls.load(std::memory_order_relaxed) && HasLasted());
    }

    // For work that other threads do in their own time, and the painting thread only when it can't wait.
    static bool IsDueHere() { return IsPainter() && IsDue(); }

private:
    static constexpr uint64_t kUnnoticedMs = 40; // most pictures are whole before anybody notices
    static constexpr uint64_t kLongestMs = 640;
    static constexpr uint64_t kPressMs = 2000; // most clicks have time until the picture is whole

    static bool HasLasted();
    static bool IsPainter(); // the calling thread

    static inline std::atomic<bool> s_isFrame = false;
    static inline std::atomic<unsigned> s_calls = kCallEnd;
    static inline std::atomic<bool> s_isGivenUp = false;
    static inline std::atomic<uint64_t> s_start = 0;
    static inline std::atomic<uint64_t> s_lastGivenUp = 0;
    static inline std::atomic<uint64_t> s_patienceMs = kUnnoticedMs;
};
