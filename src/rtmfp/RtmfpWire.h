#pragma once

#include "memory/SerialStream.h"

#include <array>
#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

// What packets are made of.

enum RtmfpChunkType : uint8_t {
    kInitiatorHello = 0x30,
    kForwardedHello = 0x0F,
    kResponderHello = 0x70,
    kRedirect = 0x71,
    kInitiatorKeying = 0x38,
    kResponderKeying = 0x78,
    kPing = 0x01,
    kPingReply = 0x41,
    kUserData = 0x10,
    kNextUserData = 0x11, // the fragment behind the one before it in the packet
    kAcknowledgeBitmap = 0x50,
    kAcknowledgeRanges = 0x51,
    kBufferProbe = 0x18,
    kFlowException = 0x5E,
    kSessionClose = 0x0C,
    kSessionCloseReply = 0x4C,
};

constexpr size_t kMaxDatagram = 1200;
constexpr size_t kPeerIdSize = 32;

// Seven bits a byte, the most significant first.
uint64_t ReadVlu(SerialStream& in);
void AppendVlu(std::string& out, uint64_t value);

void AppendBigEndian(std::string& out, uint64_t value, int bytes);
std::string_view ReadView(SerialStream& in, uint64_t size); // in place; empty past the end
std::string_view ReadRest(SerialStream& in);
std::string_view ReadVluText(SerialStream& in); // behind its length
void AppendVluText(std::string& out, std::string_view text);

enum RtmfpPacketFlag : uint8_t {
    kFromInitiator = 1,
    kFromResponder = 2,
    kFromStartup = 3,
    kFromMask = 3,
    kHasEcho = 0x04,
    kHasStamp = 0x08,
};

struct RtmfpPacketHead {
    uint8_t flags = 0;
    uint16_t stamp = 0; // when it was sent
    uint16_t echo = 0;  // the other end's last stamp
};

struct RtmfpChunk {
    uint8_t type = 0;
    std::string_view payload;
};

RtmfpPacketHead ReadHead(SerialStream& in);
// False at the end of the packet. One that is longer than the packet fails.
bool ReadChunk(SerialStream& in, RtmfpChunk& chunk);
bool HasWholeChunks(std::string_view chunks);
void AppendChunk(std::string& packet, RtmfpChunkType type, std::string_view payload);

struct RtmfpOption {
    uint64_t type = 0;
    std::string_view value;
};

void AppendOption(std::string& out, uint64_t type, std::string_view value);
// False at the end of the list: its own mark, the end of the bytes, or damage.
bool ReadOption(SerialStream& in, RtmfpOption& option);
// Empty when there is none.
std::string_view FindOption(std::string_view list, uint64_t type);

struct RtmfpAddress {
    enum Origin : uint8_t { kOwn = 1, kObserved = 2, kOfServer = 3 };

    std::array<uint8_t, 16> bytes = {}; // an IPv4 address has the first four
    uint16_t port = 0;
    bool isIPv6 = false;

    auto operator<=>(const RtmfpAddress&) const = default;
    bool IsLoopback() const;
    bool IsUnicast() const; // of this network or another one; no loopback, no link's own
    bool IsMulticast() const;
};

void AppendAddress(std::string& out, const RtmfpAddress& address, RtmfpAddress::Origin origin);
RtmfpAddress ReadAddress(SerialStream& in);
