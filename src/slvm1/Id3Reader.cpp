#include "slvm1/Id3Reader.h"

#include "SurrogatePairs.h"

#include <cstring>
#include <utility>
#include <zlib.h>

namespace {

constexpr int kHeaderLength = 10;

enum FrameClass : int { kHasText = 1, kIsLink = 2, kIsComment = 4, kHasDescription = 8 };

int ClassOf(const char* id)
{
    int kind = 0;
    if (*id == 'T')
        kind = kHasText;
    else if (*id == 'W')
        kind = kHasText | kIsLink;
    else if (strcmp(id, "COMM") == 0)
        return kHasText | kIsComment | kHasDescription;
    return kind && strcmp(id + 1, "XXX") == 0 ? kind | kHasDescription : kind;
}

// Leaves out the 0 that stands behind each 0xFF. Answers the new length.
int Resynchronise(const uint8_t* data, int length, uint8_t* out)
{
    uint8_t* const begin = out;
    for (int i = 0; i < length; i++) {
        *out++ = data[i];
        if (data[i] == 0xff && i + 1 < length && data[i + 1] == 0)
            i++;
    }
    return int(out - begin);
}

void AppendCode(CharString& out, uint32_t code)
{
    if (code < 0x80) {
        out.AppendChar(char(code));
        return;
    }
    const int more = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
    out.AppendChar(char((0xff00 >> (more + 1) & 0xff) | code >> (6 * more)));
    for (int i = more - 1; i >= 0; i--)
        out.AppendChar(char(0x80 | (code >> (6 * i) & 0x3f)));
}

enum Encoding : int { kLatin1 = 0, kUtf16 = 1, kUtf16Big = 2, kUtf8 = 3 };

// Up to its 0, which is taken too.
void Decode16(const uint8_t*& next, const uint8_t* end, bool mayHaveMark, CharString& out)
{
    bool isLittle = false;
    if (mayHaveMark && end - next >= 2 && next[0] == 0xff && (next[1] == 0xfe || next[1] == 0xff)) {
        isLittle = next[1] == 0xfe;
        next += 2;
    }
    uint32_t high = 0;
    for (; end - next >= 2; next += 2) {
        const uint32_t unit = isLittle ? uint32_t(next[1] << 8 | next[0]) : uint32_t(next[0] << 8 | next[1]);
        if (unit == 0) {
            next += 2;
            return;
        }
        const bool isLow = IsSecondHalf(unit);
        if (high) {
            if (isLow)
                AppendCode(out, JoinHalves(high, unit));
            high = 0; // with what doesn't belong to it
        } else if (IsFirstHalf(unit)) {
            high = unit;
        } else if (!isLow) {
            AppendCode(out, unit);
        }
    }
    next = end;
}

void Decode(const uint8_t*& next, const uint8_t* end, int encoding, CharString& out)
{
    out = "";
    if (encoding == kUtf16 || encoding == kUtf16Big) {
        Decode16(next, end, encoding == kUtf16, out);
        return;
    }
    while (next < end) {
        const uint8_t byte = *next++;
        if (byte == 0)
            return;
        if (encoding == kUtf8)
            out.AppendChar(char(byte));
        else
            AppendCode(out, byte);
    }
}

} // namespace

uint32_t Id3Reader::Bytes::Take(int count, int bits)
{
    if (Left() < count) {
        next = end;
        return 0;
    }
    uint32_t value = 0;
    for (int i = 0; i < count; i++)
        value = value << bits | (*next++ & ((1u << bits) - 1));
    return value;
}

int Id3Reader::Open(const uint8_t* data, int length)
{
    m_tagSize = kNoTag;
    if (length < kHeaderLength || memcmp(data, "ID3", 3) != 0 || data[3] < 2 || data[3] > 4)
        return kNoTag;
    m_version = data[3];
    const int flags = data[5];
    if (flags & 0x2f)
        return kNoTag;
    Bytes header = { data + 6, data + kHeaderLength };
    const int bodyLength = int(header.Take(4, 7));
    m_tagSize = bodyLength + kHeaderLength;
    if (m_tagSize > length)
        return kIncomplete;
    m_tag = { data + kHeaderLength, data + m_tagSize };
    m_unsynchronised = flags & 0x80;
    if (m_unsynchronised && m_version < 4) { // there the sizes count without the zeros
        FixedFree(std::exchange(m_copy, nullptr)); // there may be no memory for the next
        m_copy = static_cast<uint8_t*>(FixedAlloc(size_t(bodyLength) + 1));
        m_tag = { m_copy, m_copy + Resynchronise(m_tag.next, bodyLength, m_copy) };
    }
    if (flags & 0x40) {
        const uint32_t extended = m_tag.Take(4, m_version == 4 ? 7 : 8);
        const uint32_t rest = m_version == 4 && extended >= 4 ? extended - 4 : extended;
        m_tag.next = rest < uint32_t(m_tag.Left()) ? m_tag.next + rest : m_tag.end;
    }
    return m_tagSize;
}

bool Id3Reader::ReadFrame(Bytes frame, uint32_t flags, const CharString& id, CharString& text, CharString& value)
{
    const int kind = ClassOf(id.Text());
    const bool isNew = m_version == 4;
    if (!kind || (flags & ~(isNew ? 0x704fu : 0xe0e0u)) || (flags & (isNew ? 0x04 : 0x40))) // encrypted ones, too
        return false;
    const bool isPacked = flags & (isNew ? 0x08 : 0x80);
    uint32_t unpacked = 0;
    if (isNew) {
        if (flags & 0x40)
            frame.Take(1);
        if (flags & 0x01)
            unpacked = frame.Take(4, 7);
    } else {
        if (isPacked)
            unpacked = frame.Take(4);
        if (flags & 0x20)
            frame.Take(1);
    }
    uint8_t* copy = nullptr;
    if (isNew && (m_unsynchronised || (flags & 0x02))) {
        copy = static_cast<uint8_t*>(FixedAlloc(size_t(frame.Left()) + 1));
        frame = { copy, copy + Resynchronise(frame.next, frame.Left(), copy) };
    }
    bool isGood = true;
    if (isPacked) {
        constexpr uint64_t kMostPacked = 1032; // times as small is as far as deflate goes
        isGood = unpacked > 0 && unpacked <= uint64_t(frame.Left()) * kMostPacked;
        uint8_t* whole = isGood ? static_cast<uint8_t*>(FixedAlloc(unpacked)) : nullptr;
        uLongf length = unpacked;
        isGood = isGood && uncompress(whole, &length, frame.next, uLong(frame.Left())) == Z_OK && length == unpacked;
        FixedFree(copy);
        copy = whole;
        frame = { whole, whole + (isGood ? length : 0) };
    }
    int encoding = kLatin1;
    if (isGood && (!(kind & kIsLink) || (kind & kHasDescription)))
        encoding = int(frame.Take(1));
    if (kind & kIsComment)
        frame.Take(3); // the language
    isGood = isGood && encoding <= kUtf8;
    if (isGood) {
        Decode(frame.next, frame.end, encoding, text);
        value = "";
        if (kind & kHasDescription)
            Decode(frame.next, frame.end, kind & kIsLink ? int(kLatin1) : encoding, value);
    }
    FixedFree(copy);
    return isGood;
}

bool Id3Reader::NextFrame(CharString& id, CharString& text, CharString& value)
{
    constexpr int kFrameHeader = 10;
    while (m_version >= 3 && m_tagSize > 0 && m_tag.Left() >= kFrameHeader && m_tag.next[0]) {
        id.Assign(reinterpret_cast<const char*>(m_tag.next), 4);
        m_tag.next += 4;
        const uint32_t size = m_tag.Take(4, m_version == 4 ? 7 : 8);
        const uint32_t flags = m_tag.Take(2);
        if (size > uint32_t(m_tag.Left()))
            return false;
        const Bytes frame = { m_tag.next, m_tag.next + size };
        m_tag.next += size;
        if (id.Length() == 4 && ReadFrame(frame, flags, id, text, value))
            return true;
    }
    return false;
}
