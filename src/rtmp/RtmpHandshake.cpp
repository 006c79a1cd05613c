#include "rtmp/RtmpHandshake.h"

#include "host/runtime/Clock.h"
#include "net/Digests.h"
#include "rtmp/RtmpTransport.h"

#include <cstring>

static constexpr uint8_t kVersion = 3;
static constexpr uint32_t kPartSize = 1536; // time (4), 0 (4), random bytes

static void PutBig32(uint8_t* bytes, uint32_t value)
{
    for (int i = 0; i < 4; i++)
        bytes[i] = uint8_t(value >> (24 - i * 8));
}

static bool ReadWhole(RtmpTransport& transport, uint8_t* buffer, uint32_t count, uint32_t start, uint32_t timeoutMs)
{
    while (count) {
        const int got = transport.Read(buffer, count);
        if (got < 0 || (got == 0 && uint32_t(GetClockMs()) - start >= timeoutMs))
            return false;
        buffer += got;
        count -= uint32_t(got);
    }
    return true;
}

bool ShakeRtmpHands(RtmpTransport& transport, uint32_t timeoutMs)
{
    const uint32_t start = uint32_t(GetClockMs());
    uint8_t hello[1 + kPartSize] = { kVersion };
    PutBig32(hello + 1, start);
    PlatformRandomSource().Fill(hello + 9, kPartSize - 8);
    if (!transport.Write(hello, sizeof hello))
        return false;

    uint8_t version;
    if (!ReadWhole(transport, &version, 1, start, timeoutMs) || version != kVersion)
        return false;
    uint8_t part[kPartSize];
    if (!ReadWhole(transport, part, kPartSize, start, timeoutMs))
        return false;
    PutBig32(part + 4, uint32_t(GetClockMs())); // when it was read
    if (!transport.Write(part, kPartSize))
        return false;
    return ReadWhole(transport, part, kPartSize, start, timeoutMs);
}
