#include "memory/NetAddress.h"

#include "winsock2.h"

#include <cstring>

static void AppendIPv4(const uint8_t (&bytes)[4], CharString* out)
{
    out->AppendFormat("%d.%d.%d.%d", bytes[0], bytes[1], bytes[2], bytes[3]);
}

// The longest run of zero groups, of two at least, becomes "::"; the first of equals.
static void AppendIPv6(const uint8_t (&bytes)[16], CharString* out)
{
    const auto group = [&](int i) { return bytes[i * 2] << 8 | bytes[i * 2 + 1]; };
    int runStart = 8, runLength = 1;
    for (int start = 0; start < 8; start++) {
        int end = start;
        while (end < 8 && group(end) == 0)
            end++;
        if (end - start > runLength) {
            runStart = start;
            runLength = end - start;
        }
    }
    for (int i = 0; i < 8; i++) {
        if (i == runStart) {
            out->Append("::");
            i += runLength - 1;
            continue;
        }
        if (i > 0 && i != runStart + runLength)
            out->AppendChar(':');
        out->AppendInt(group(i), 16);
    }
}

void FormatAddress(const sockaddr* address, bool withPort, CharString* out)
{
    uint8_t port[2];
    *out = "";
    if (address->sa_family == AF_INET) {
        const sockaddr_in* const ipv4 = reinterpret_cast<const sockaddr_in*>(address);
        uint8_t bytes[4];
        memcpy(bytes, &ipv4->sin_addr, sizeof bytes);
        memcpy(port, &ipv4->sin_port, sizeof port);
        AppendIPv4(bytes, out);
    } else if (address->sa_family == AF_INET6) {
        const sockaddr_in6* const ipv6 = reinterpret_cast<const sockaddr_in6*>(address);
        uint8_t bytes[16];
        memcpy(bytes, &ipv6->sin6_addr, sizeof bytes);
        memcpy(port, &ipv6->sin6_port, sizeof port);
        if (withPort)
            out->AppendChar('[');
        AppendIPv6(bytes, out);
        if (withPort)
            out->AppendChar(']');
    } else {
        return;
    }
    if (withPort)
        out->AppendFormat(":%d", port[0] << 8 | port[1]);
}
