#pragma once

// What generated code may use beyond SSE2, which every processor has, and how many threads draw.
class CpuFeatures {
public:
    static void Detect();

    // Each level brings those below it along, and takes those above it away.
    static void AllowSse2(bool isAllowed);
    static void AllowSse3(bool isAllowed);
    static void AllowSsse3(bool isAllowed);
    static bool Ssse3Enabled(); // the processor has it and it is allowed

    // Of the machine and of this process, from 1 to 4.
    static int SystemProcessors();
    static int ProcessProcessors();
};
