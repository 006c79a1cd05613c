#pragma once

#include <cstdint>

class RtmpTransport;

// What both sides say before the first chunk: a version, and 1536 bytes that the other
// one sends back. The echo's content is not looked at.
//
// Takes not one byte more than that from the transport. False: the server speaks another
// version, fell silent or is gone.
bool ShakeRtmpHands(RtmpTransport& transport, uint32_t timeoutMs = 10000);

constexpr uint32_t kRtmpHandshakeBytes = 1 + 2 * 1536; // each way
