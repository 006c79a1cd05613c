#include "vmlib/StringBuilder.h"

#include "vm/VMCore.h"

#include <algorithm>
#include <cstring>

StringBuilder::~StringBuilder()
{
    Collector::Free(m_buffer);
}

uint8_t* StringBuilder::makeRoom(uint32_t units)
{
    const uint64_t used = uint64_t(m_length) << m_width;
    const uint64_t needed = (uint64_t(m_length) + units) << m_width;
    if (needed > m_capacity || !m_buffer) {
        if (needed > INT32_MAX)
            AbortTooLarge();
        uint8_t* const old = m_buffer;
        m_buffer = static_cast<uint8_t*>(m_core->collector->AllocExtra(64, std::max(needed, 2 * used), 0));
        m_capacity = uint32_t(Collector::GetSize(m_buffer));
        if (old)
            memcpy(m_buffer, old, used);
        Collector::Free(old);
    }
    m_length += units;
    return m_buffer + used;
}

void StringBuilder::widen()
{
    StringBuilder wide(m_core);
    wide.m_width = String::kWide;
    uint8_t* const target = wide.makeRoom(m_length);
    if (m_buffer)
        copyCodeUnits(String::kNarrow, m_buffer, String::kWide, int(m_length), target);
    std::swap(m_buffer, wide.m_buffer);
    m_capacity = wide.m_capacity;
    m_width = String::kWide;
}

void StringBuilder::add(std::string_view latin1)
{
    copyCodeUnits(String::kNarrow, latin1.data(), m_width, int(latin1.size()), makeRoom(uint32_t(latin1.size())));
}

void StringBuilder::add(char16_t unit)
{
    if (unit > 0xff && m_width == String::kNarrow)
        widen();
    copyCodeUnits(String::kWide, &unit, m_width, 1, makeRoom(1));
}

void StringBuilder::add(const String* text, int start, int end)
{
    if (text->isWide() && m_width == String::kNarrow)
        widen();
    uint8_t* const target = makeRoom(uint32_t(end - start));
    if (text->isWide())
        copyCodeUnits(String::kWide, text->utf16() + start, m_width, end - start, target);
    else
        copyCodeUnits(String::kNarrow, text->latin1() + start, m_width, end - start, target);
    KeepAlive(text);
}

void StringBuilder::addRepeated(char unit, int count)
{
    if (count <= 0)
        return;
    uint8_t* const target = makeRoom(uint32_t(count));
    if (m_width == String::kWide)
        std::fill_n(reinterpret_cast<char16_t*>(target), count, char16_t(unit));
    else
        memset(target, unit, size_t(count));
}

String* StringBuilder::toString() const
{
    if (m_length == 0)
        return m_core->strings.empty;
    return m_width == String::kWide ? m_core->newStringUTF16(reinterpret_cast<const char16_t*>(m_buffer), int(m_length))
                                    : m_core->newStringLatin1(reinterpret_cast<const char*>(m_buffer), int(m_length));
}
