#pragma once

// What generated code may use beyond SSE2, which every processor has, and how many threads draw.
class CpuFeatures {
public:
    static void Detect();

    static bool Ssse3Enabled();
    // Of this process, from 1 to 4.
    static int ProcessProcessors();
};
