#pragma once

// Hundreds of large filters would hold the window for minutes. Those for which a frame has no
// time are left out of it and have their turn in the next one.
class FilterTime {
public:
    static void BeginFrame()
    {
        s_isLimited = true;
        s_endMs = 0;
        s_leftOut = 0;
    }
    static bool EndFrame() // true when some were left out
    {
        s_isLimited = false;
        return s_leftOut > 0;
    }

    // Before each filter; one of a frame always has time.
    static bool IsUp(double nowMs)
    {
        constexpr double kFrameMs = 2000;
        if (!s_isLimited)
            return false;
        if (s_endMs == 0)
            s_endMs = nowMs + kFrameMs;
        const bool isUp = nowMs > s_endMs;
        s_leftOut += isUp;
        return isUp;
    }
    static int LeftOut() { return s_leftOut; } // in this frame

private:
    static inline bool s_isLimited = false;
    static inline double s_endMs = 0; // 0 before the first one
    static inline int s_leftOut = 0;
};
