#include "rtmp/RtmpHandshake.h"

#include "net/Digests.h"
#include "rtmp/RtmpTransport.h"
#include "runtime/Clock.h"

#include <SecretChannels.h>
#include <algorithm>
#include <cstring>

static constexpr uint8_t kVersion = 3;
static constexpr uint8_t kEncryptedVersion = 6;
static constexpr uint32_t kPartSize = 1536; // time (4), 0 (4), random bytes

static void PutBig32(uint8_t* bytes, uint32_t value)
{
    for (int i = 0; i < 4; i++)
        bytes[i] = uint8_t(value >> (24 - i * 8));
}

static bool ReadWhole(RtmpTransport& transport, uint8_t* buffer, uint32_t count, uint32_t start, uint32_t timeoutMs)
{
    while (count) {
        const uint32_t passedMs = uint32_t(GetClockMs()) - start;
        const int got = transport.Read(buffer, count, timeoutMs - std::min(passedMs, timeoutMs));
        if (got < 0 || (got == 0 && passedMs >= timeoutMs))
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

// --- Encrypted

RtmpSecrets MakeRtmpSecrets(const std::string& secret, const std::string& client, const std::string& server)
{
    RtmpSecrets secrets;
    HmacSha256(secret, "client" + client + server, secrets.client);
    HmacSha256(secret, "server" + client + server, secrets.server);
    return secrets;
}

std::string MakeRtmpProof(const std::string& secret, const std::string& part)
{
    uint8_t proof[kPartSize];
    PlatformRandomSource().Fill(proof, kPartSize);
    HmacSha256(secret, part, proof);
    return std::string(reinterpret_cast<const char*>(proof), kPartSize);
}

bool ShakeEncryptedRtmpHands(RtmpTransport& transport, RtmpSecrets& secrets, uint32_t timeoutMs)
{
    const uint32_t start = uint32_t(GetClockMs());
    const KeyAgreement agreement;
    uint8_t hello[1 + kPartSize] = { kEncryptedVersion };
    PutBig32(hello + 1, start);
    PlatformRandomSource().Fill(hello + 9, kPartSize - 8);
    if (!agreement.GetPublic(hello + 9) || !transport.Write(hello, sizeof hello))
        return false;

    uint8_t answer[1 + kPartSize];
    if (!ReadWhole(transport, answer, 1, start, timeoutMs) || answer[0] != kEncryptedVersion
        || !ReadWhole(transport, answer + 1, kPartSize, start, timeoutMs))
        return false;
    const std::string secret = agreement.SharedSecret(answer + 9);
    const std::string client(reinterpret_cast<const char*>(hello) + 1, kPartSize);
    const std::string server(reinterpret_cast<const char*>(answer) + 1, kPartSize);
    if (secret.empty() || !transport.Write(MakeRtmpProof(secret, server).data(), kPartSize))
        return false;
    uint8_t proof[kPartSize], expected[Sha256::kSize];
    HmacSha256(secret, client, expected);
    secrets = MakeRtmpSecrets(secret, client.substr(8), server.substr(8));
    return ReadWhole(transport, proof, kPartSize, start, timeoutMs) && memcmp(proof, expected, sizeof expected) == 0;
}
