#pragma once

#include <cstdint>

// What both ends of a session count by.

constexpr uint64_t kMaxNumber = uint64_t(1) << 56; // of a fragment in its flow
constexpr uint64_t kAnswerMs = 200;                // an acknowledgement waits so long for company
constexpr uint64_t kStampMs = 4;                   // one step of a packet's time stamp
