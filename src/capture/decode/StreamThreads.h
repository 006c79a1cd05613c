#pragma once

class PlatformThread;

// The threads of streams. A server or a movie may start thousands of streams, so another thread starts only while the
// program has few enough, else its stream fails. Those that have begun need more threads than those that begin.
namespace StreamThreads {

constexpr int kMostForFiles = 600;
constexpr int kMostForFeeding = 900;
constexpr int kMostForDecoding = 1200;

bool Start(PlatformThread& thread, int most, void (*routine)(void* data), void* data);

} // namespace StreamThreads
