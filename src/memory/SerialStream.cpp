#include "memory/SerialStream.h"

#include "memory/MemoryHooks.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <cstring>

SerialStream::SerialStream(const void* data, size_t size)
    : m_data(static_cast<uint8_t*>(const_cast<void*>(data)))
    , m_size(size)
    , m_reading(true)
{
}

SerialStream::~SerialStream()
{
    if (!m_reading)
        FixedFree(m_data);
}

void SerialStream::SetPosition(uint64_t position)
{
    if (m_reading || MemoryAssert(position <= m_size))
        m_position = position;
}

// --- Reading

const uint8_t* SerialStream::ReadBytes(uint64_t count)
{
    if (!MemoryAssert(m_reading)) {
        m_failed = true;
        return nullptr;
    }
    const uint64_t position = m_position;
    m_position = position + count < position ? UINT64_MAX : position + count;
    if (position > m_size || count > m_size - position) {
        m_failed = true;
        return nullptr;
    }
    return m_data + position;
}

template <class Value> Value SerialStream::ReadNumber()
{
    const uint8_t* const bytes = ReadBytes(sizeof(Value));
    Value value = 0;
    for (size_t i = 0; bytes && i < sizeof(Value); i++)
        value = Value(value << 8 | bytes[i]);
    return value;
}

uint8_t SerialStream::ReadByte()
{
    return ReadNumber<uint8_t>();
}
uint16_t SerialStream::ReadU16()
{
    return ReadNumber<uint16_t>();
}
uint32_t SerialStream::ReadU32()
{
    return ReadNumber<uint32_t>();
}
double SerialStream::ReadDouble()
{
    return std::bit_cast<double>(ReadNumber<uint64_t>());
}

CharString SerialStream::ReadString(int kind)
{
    const uint32_t length = kind == kLongString ? ReadU32() : ReadU16();
    CharString text;
    if (const uint8_t* const bytes = ReadBytes(length))
        text.AppendN(reinterpret_cast<const char*>(bytes), int(std::min<uint32_t>(length, INT_MAX)));
    return text;
}

// --- Writing

// Room for count bytes at the position, which moves behind them.
uint8_t* SerialStream::Extend(size_t count)
{
    constexpr uint64_t kDoubledUpTo = 64 * 1024;

    const uint64_t needed = m_position + count;
    if (needed > UINT32_MAX)
        AbortTooLarge();
    if (needed > m_capacity) {
        uint64_t capacity
            = m_capacity < kDoubledUpTo ? m_capacity * 2 : m_capacity + std::max(kDoubledUpTo, m_capacity / 4);
        capacity = std::clamp<uint64_t>(capacity, 256, UINT32_MAX);
        if (capacity < needed)
            capacity = std::min<uint64_t>(needed + 1024, UINT32_MAX);
        uint8_t* const data = static_cast<uint8_t*>(FixedAlloc(capacity));
        if (m_data)
            memcpy(data, m_data, m_size);
        FixedFree(m_data);
        m_data = data;
        m_capacity = capacity;
    }
    uint8_t* const place = m_data + m_position;
    m_position = needed;
    m_size = std::max(m_size, needed);
    return place;
}

void SerialStream::WriteBytes(const void* data, size_t count)
{
    if (!MemoryAssert(!m_reading)) {
        m_failed = true;
        return;
    }
    if (count > 0)
        memcpy(Extend(count), data, count);
}

template <class Value> void SerialStream::WriteNumber(Value value)
{
    uint8_t bytes[sizeof(Value)];
    for (size_t i = 0; i < sizeof(Value); i++)
        bytes[i] = uint8_t(value >> 8 * (sizeof(Value) - 1 - i));
    WriteBytes(bytes, sizeof bytes);
}

void SerialStream::WriteByte(uint8_t value)
{
    WriteNumber(value);
}
void SerialStream::WriteU16(uint16_t value)
{
    WriteNumber(value);
}
void SerialStream::WriteU32(uint32_t value)
{
    WriteNumber(value);
}
void SerialStream::WriteDouble(double value)
{
    WriteNumber(std::bit_cast<uint64_t>(value));
}

void SerialStream::WriteString(const char* text, int kind)
{
    const size_t length = text ? strlen(text) : 0;
    if (kind == kLongString) {
        WriteU32(uint32_t(length));
        WriteBytes(text, length);
        return;
    }
    // Cut, the record around it stays readable.
    const size_t written = std::min<size_t>(length, 0xFFFF);
    if (written < length)
        m_failed = true;
    WriteU16(uint16_t(written));
    WriteBytes(text, written);
}
