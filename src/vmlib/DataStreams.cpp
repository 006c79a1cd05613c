#include "vmlib/DataStreams.h"

#include "vm/ScratchWords.h"
#include "vm/String.h"
#include "vm/Toplevel.h"
#include "vm/VMCore.h"

#include <algorithm>
#include <bit>
#include <cstring>

// --- Settings

String* DataStream::get_endian() const
{
    return toplevel()->core()->internCString(m_isLittleEndian ? "littleEndian" : "bigEndian");
}

void DataStream::set_endian(String* endian)
{
    if (!endian)
        toplevel()->throwNullArgumentError("endian");
    const bool isLittleEndian = endian->equalsLatin1("littleEndian");
    if (!isLittleEndian && !endian->equalsLatin1("bigEndian"))
        toplevel()->throwArgumentErrorNamed(2008, "type");
    m_isLittleEndian = isLittleEndian;
}

void DataStream::set_objectEncoding(uint32_t encoding)
{
    if (encoding != kAmf0 && encoding != kAmf3)
        toplevel()->throwArgumentErrorNamed(2008, "objectEncoding");
    m_objectEncoding = encoding;
}

template <class T> T DataStream::swapped(T value) const
{
    uint8_t bytes[sizeof(T)];
    memcpy(bytes, &value, sizeof(T));
    if (!m_isLittleEndian)
        std::reverse(bytes, bytes + sizeof(T));
    memcpy(&value, bytes, sizeof(T));
    return value;
}

// --- Reading

void DataInput::require(uint32_t count)
{
    if (available() < count)
        toplevel()->throwEOFError(2030);
}

template <class T> T DataInput::readNumber()
{
    require(sizeof(T));
    uint8_t bytes[sizeof(T)]; // a float that isn't in order yet must not be touched as one
    read(bytes, sizeof(T));
    if constexpr (std::is_floating_point_v<T>) {
        using Bits = std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>;
        return std::bit_cast<T>(swapped(std::bit_cast<Bits>(bytes)));
    } else {
        return swapped(std::bit_cast<T>(bytes));
    }
}

template int8_t DataInput::readNumber();
template uint8_t DataInput::readNumber();
template int16_t DataInput::readNumber();
template uint16_t DataInput::readNumber();
template int32_t DataInput::readNumber();
template uint32_t DataInput::readNumber();
template float DataInput::readNumber();
template double DataInput::readNumber();

String* DataInput::readUTF()
{
    return readUTFBytes(readUnsignedShort());
}

String* DataInput::readUTFBytes(uint32_t count)
{
    require(count);
    VMCore* const core = toplevel()->core();
    return WithScratchWords(core->collector, size_t(count) / sizeof(uint32_t) + 1, [&](uint32_t* words) {
        const char* text = reinterpret_cast<const char*>(words);
        read(words, count);
        size_t length = strnlen(text, count);
        if (length > 2 && memcmp(text, "\xef\xbb\xbf", 3) == 0) {
            text += 3;
            length -= 3;
        }
        return core->newStringUTF8(text, int(length));
    });
}

// --- Writing

template <class T> void DataOutput::writeNumber(T value)
{
    if constexpr (std::is_floating_point_v<T>) {
        using Bits = std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>;
        writeNumber(std::bit_cast<Bits>(value));
    } else {
        const T ordered = swapped(value);
        write(&ordered, sizeof(T));
    }
}

template void DataOutput::writeNumber(uint8_t);
template void DataOutput::writeNumber(uint16_t);
template void DataOutput::writeNumber(int32_t);
template void DataOutput::writeNumber(uint32_t);
template void DataOutput::writeNumber(float);
template void DataOutput::writeNumber(double);

void DataOutput::writeUTF(String* text)
{
    const Utf8StringCopy bytes(text);
    if (bytes.length() > 0xffff)
        toplevel()->throwRangeError(2006);
    writeShort(bytes.length());
    write(bytes.c_str(), uint32_t(bytes.length()));
}

void DataOutput::writeUTFBytes(String* text)
{
    const Utf8StringCopy bytes(text);
    write(bytes.c_str(), uint32_t(bytes.length()));
}
