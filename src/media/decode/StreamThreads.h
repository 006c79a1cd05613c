#pragma once

// With how many threads of the program a stream gets another one; else it fails. A server or a movie may
// start thousands of streams. Those that have begun need more threads than those that begin.
namespace StreamThreads {

constexpr int kMostForFiles = 600;
constexpr int kMostForFeeding = 900;
constexpr int kMostForDecoding = 1200;

} // namespace StreamThreads
