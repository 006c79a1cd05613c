#pragma once

#include <atomic>
#include <memory>

class PlatformThread;

// The threads of streams. A server or a movie may start thousands of streams, so another thread starts only while the
// program has few enough, else its stream fails. Those that have begun need more threads than those that begin.
//
// Guests leave a part to the opened movie, and half of theirs to each other.
namespace StreamThreads {

constexpr int kMostForFiles = 600;
constexpr int kMostForFeeding = 900;
constexpr int kMostForDecoding = 1200;

// How many threads the streams of a guest's site have; null for those of the opened movie.
using OfGuest = std::shared_ptr<std::atomic<int>>;

bool Start(PlatformThread& thread, int most, const OfGuest& guest, void (*routine)(void* data), void* data);

} // namespace StreamThreads
