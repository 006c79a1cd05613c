#pragma once

// What a program defines in place of main(). It runs on a stack below 4 GB, so
// that addresses of locals fit into 32-bit words; the process ends with its result.
int PlatformMain(int argc, char** argv);
