#pragma once

#include <cstdint>
#include <string>

class RtmpTransport;

// What both sides say before the first chunk: a version, and 1536 bytes that the other
// one sends back. The echo's content is not looked at.
//
// Takes not one byte more than that from the transport. False: the server speaks another
// version, fell silent or is gone.
bool ShakeRtmpHands(RtmpTransport& transport, uint32_t timeoutMs = 10000);

// What each side encrypts with: a key and the first counter.
struct RtmpSecrets {
    uint8_t client[32];
    uint8_t server[32];
};

// The same with another version: the random bytes begin with half of a secret, and each echo
// proves that its sender has the whole one.
bool ShakeEncryptedRtmpHands(RtmpTransport& transport, RtmpSecrets& secrets, uint32_t timeoutMs = 10000);
// The two sides' random parts, of 1528 bytes.
RtmpSecrets MakeRtmpSecrets(const std::string& secret, const std::string& client, const std::string& server);
// The echo of a side's 1536 bytes.
std::string MakeRtmpProof(const std::string& secret, const std::string& part);

constexpr uint32_t kRtmpHandshakeBytes = 1 + 2 * 1536; // each way
