#include "media/decode/DecoderPayload.h"

#include <algorithm>

int32_t PresentationTime(const TCMessage& message)
{
    constexpr uint32_t kHeader = 5;
    constexpr int32_t kMostMs = 4000;
    const int32_t time = int32_t(message.GetTimestamp());
    if (!IsAvcPacket(message, kAvcSample) || message.Length() < kHeader)
        return time;
    const uint8_t* const data = message.Payload();
    const int32_t offset = int32_t(uint32_t(data[2]) << 24 | uint32_t(data[3]) << 16 | uint32_t(data[4]) << 8) >> 8;
    return int32_t(uint32_t(time) + uint32_t(std::clamp(offset, -kMostMs, kMostMs)));
}
