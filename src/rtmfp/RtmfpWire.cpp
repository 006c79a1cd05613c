#include "rtmfp/RtmfpWire.h"

#include <algorithm>

static constexpr int kMaxVluBytes = 10;

uint64_t ReadVlu(SerialStream& in)
{
    uint64_t value = 0;
    for (int i = 0; i < kMaxVluBytes && value >> 57 == 0; i++) {
        const uint8_t byte = in.ReadByte();
        value = value << 7 | (byte & 0x7F);
        if (byte < 0x80)
            return value;
    }
    in.SetFailed();
    return 0;
}

void AppendVlu(std::string& out, uint64_t value)
{
    int shift = 0;
    while (shift < 63 && value >> (shift + 7))
        shift += 7;
    for (; shift > 0; shift -= 7)
        out += char(0x80 | (value >> shift & 0x7F));
    out += char(value & 0x7F);
}

void AppendBigEndian(std::string& out, uint64_t value, int bytes)
{
    while (bytes-- > 0)
        out += char(value >> (8 * bytes));
}

std::string_view ReadView(SerialStream& in, uint64_t size)
{
    const uint8_t* const bytes = in.ReadBytes(size);
    return bytes ? std::string_view(reinterpret_cast<const char*>(bytes), size) : std::string_view();
}

std::string_view ReadRest(SerialStream& in)
{
    return ReadView(in, in.Remaining());
}

std::string_view ReadVluText(SerialStream& in)
{
    const uint64_t size = ReadVlu(in);
    return ReadView(in, size);
}

void AppendVluText(std::string& out, std::string_view text)
{
    AppendVlu(out, text.size());
    out += text;
}

// --- Packets

RtmfpPacketHead ReadHead(SerialStream& in)
{
    RtmfpPacketHead head;
    head.flags = in.ReadByte();
    if (head.flags & kHasStamp)
        head.stamp = in.ReadU16();
    if (head.flags & kHasEcho)
        head.echo = in.ReadU16();
    return head;
}

static bool IsPadding(uint8_t type)
{
    return type == 0 || type == 0xFF;
}

bool ReadChunk(SerialStream& in, RtmfpChunk& chunk)
{
    if (!in.Remaining())
        return false;
    chunk.type = in.ReadByte();
    if (IsPadding(chunk.type))
        return false;
    const uint16_t length = in.ReadU16();
    chunk.payload = ReadView(in, length);
    return !in.Failed();
}

bool HasWholeChunks(std::string_view chunks)
{
    SerialStream in(chunks.data(), chunks.size());
    for (RtmfpChunk chunk; ReadChunk(in, chunk);) { }
    return !in.Failed();
}

void AppendChunk(std::string& packet, RtmfpChunkType type, std::string_view payload)
{
    packet += char(type);
    AppendBigEndian(packet, payload.size(), 2);
    packet += payload;
}

// --- Options

void AppendOption(std::string& out, uint64_t type, std::string_view value)
{
    std::string option;
    AppendVlu(option, type);
    option += value;
    AppendVluText(out, option);
}

bool ReadOption(SerialStream& in, RtmfpOption& option)
{
    if (!in.Remaining())
        return false;
    const std::string_view whole = ReadVluText(in);
    if (whole.empty() || in.Failed())
        return false;
    SerialStream inner(whole.data(), whole.size());
    option.type = ReadVlu(inner);
    option.value = ReadRest(inner);
    if (inner.Failed())
        in.SetFailed();
    return !in.Failed();
}

std::string_view FindOption(std::string_view list, uint64_t type)
{
    SerialStream in(list.data(), list.size());
    for (RtmfpOption option; ReadOption(in, option);) {
        if (option.type == type)
            return option.value;
    }
    return {};
}

// --- Addresses

static constexpr uint8_t kIsIPv6 = 0x80;

static size_t SizeOf(const RtmfpAddress& address)
{
    return address.isIPv6 ? 16 : 4;
}

bool RtmfpAddress::IsLoopback() const
{
    if (!isIPv6)
        return bytes[0] == 127;
    return bytes[15] == 1 && std::all_of(bytes.begin(), bytes.end() - 1, [](uint8_t byte) { return byte == 0; });
}

bool RtmfpAddress::IsUnicast() const
{
    if (port == 0)
        return false;
    if (isIPv6) // global ones, and those of a site
        return bytes[0] >> 5 == 1 || (bytes[0] & 0xFE) == 0xFC;
    const bool isLinkLocal = bytes[0] == 169 && bytes[1] == 254;
    return bytes[0] != 0 && bytes[0] != 127 && bytes[0] < 224 && !isLinkLocal;
}

bool RtmfpAddress::IsMulticast() const
{
    return port != 0 && (isIPv6 ? bytes[0] == 0xFF : bytes[0] >> 4 == 0xE);
}

void AppendAddress(std::string& out, const RtmfpAddress& address, RtmfpAddress::Origin origin)
{
    out += char(origin | (address.isIPv6 ? kIsIPv6 : 0));
    out.append(reinterpret_cast<const char*>(address.bytes.data()), SizeOf(address));
    AppendBigEndian(out, address.port, 2);
}

RtmfpAddress ReadAddress(SerialStream& in)
{
    RtmfpAddress address;
    address.isIPv6 = in.ReadByte() & kIsIPv6;
    const std::string_view bytes = ReadView(in, SizeOf(address));
    std::copy(bytes.begin(), bytes.end(), address.bytes.begin());
    address.port = in.ReadU16();
    return address;
}
