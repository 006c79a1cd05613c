#pragma once

#include <atomic>

// For tests: the error that all recording devices answer; 0: none. VoiceEngineTest.cpp has the function that does.
extern std::atomic<int> recordingFault;
