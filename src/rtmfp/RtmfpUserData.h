#pragma once

#include <cstdint>

// The flags and options of user data chunks.

enum RtmfpFragmentFlag : uint8_t {
    kWholeMessage = 0x00,
    kMessageBegin = 0x10,
    kMessageEnd = 0x20,
    kMessageMiddle = 0x30,
    kMessagePart = 0x30, // all bits of the four above
    kHasOptions = 0x80,
    kAbandonedFragment = 0x02, // it has no data, and never will
    kFinalFragment = 0x01,
};

enum RtmfpFlowOption : uint64_t {
    kFlowMetadata = 0,
    kAnsweredFlow = 10,
};
