#include "scriptapi/net/Amf0AtomReader.h"

#include "scriptapi/net/PlayerAmf.h"
#include "slvm1/Amf0Serializer.h"
#include "vm/String.h"
#include "vm/Toplevel.h"
#include "vm/VMCore.h"

#include <bit>

Amf0AtomReader::Amf0AtomReader(DataInput* stream)
    : m_stream(stream)
    , m_toplevel(stream->toplevel())
{
    m_objects.init(m_toplevel->core()->collector, 16);
}

// Whatever the order of the stream's own numbers.
template <class T> T Amf0AtomReader::readNumber()
{
    uint8_t bytes[sizeof(T)];
    m_stream->require(sizeof bytes);
    m_stream->read(bytes, sizeof bytes);
    T number = 0;
    for (const uint8_t byte : bytes)
        number = T(number << 8 | byte);
    return number;
}

String* Amf0AtomReader::readUTF()
{
    return m_toplevel->core()->internString(m_stream->readUTFBytes(readNumber<uint16_t>()));
}

Atom Amf0AtomReader::add(VMObject* object)
{
    m_objects.add(Atom::Of(object));
    return Atom::Of(object);
}

Atom Amf0AtomReader::addUncounted(VMObject* object)
{
    return m_isSharedData ? Atom::Of(object) : add(object);
}

void Amf0AtomReader::startSharedData(VMObject* data)
{
    m_isSharedData = true;
    add(data);
}

Atom Amf0AtomReader::readValue(uint8_t* givenMarker)
{
    m_toplevel->checkStack();
    const uint8_t marker = readNumber<uint8_t>();
    if (givenMarker)
        *givenMarker = marker;
    switch (marker) {
    case Amf0Serializer::kNumber:
        return m_toplevel->core()->doubleToAtom(std::bit_cast<double>(readNumber<uint64_t>()));
    case Amf0Serializer::kBoolean:
        return Atom::OfBool(readNumber<uint8_t>() != 0);
    case Amf0Serializer::kString:
        return Atom::Of(m_stream->readUTFBytes(readNumber<uint16_t>()));
    case Amf0Serializer::kLongString:
        return Atom::Of(m_stream->readUTFBytes(readNumber<uint32_t>()));
    case Amf0Serializer::kNull:
        return kNullAtom;
    case Amf0Serializer::kReference: {
        const uint32_t index = readNumber<uint16_t>();
        if (index >= m_objects.length())
            m_toplevel->throwRangeError(ScriptError::OutOfRange);
        return m_objects.at(index);
    }
    case Amf0Serializer::kObject:
    case Amf0Serializer::kTypedObject:
    case Amf0Serializer::kEcmaArray:
        return readObject(marker);
    case Amf0Serializer::kStrictArray:
        return readStrictArray();
    case Amf0Serializer::kDate:
        return readDate();
    case Amf0Serializer::kXml:
        return readXmlDocument();
    case Amf0Serializer::kAmf3: // bytes, which have no form of their own here
        return m_toplevel->readObject(DataStream::kAmf3, m_stream);
    default:
        return kUndefinedAtom;
    }
}

Atom Amf0AtomReader::readObject(uint8_t marker)
{
    VMObject* object;
    if (marker == Amf0Serializer::kEcmaArray) {
        object = m_toplevel->newArray(nullptr, 0);
        object->setLength(readNumber<uint32_t>()); // a number only
    } else if (marker == Amf0Serializer::kTypedObject) {
        object = m_toplevel->getAliasClass(readUTF())->newObject();
    } else {
        object = m_toplevel->newPlainObject();
    }
    const Atom result = add(object); // before its members, which may refer to it
    for (;;) {
        String* const name = readUTF();
        uint8_t kind;
        const Atom value = readValue(&kind);
        if (kind == Amf0Serializer::kObjectEnd)
            return result;
        SetReadProperty(m_toplevel, object, name, value);
    }
}

Atom Amf0AtomReader::readStrictArray()
{
    const uint32_t count = readNumber<uint32_t>();
    m_stream->require(count); // each element takes a byte at least
    VMObject* const array = m_toplevel->newArray(nullptr, 0);
    const Atom result = add(array);
    array->setLength(count);
    for (uint32_t i = 0; i < count; i++)
        array->setPropertyByIndex(i, readValue());
    return result;
}

Atom Amf0AtomReader::readDate()
{
    const double time = std::bit_cast<double>(readNumber<uint64_t>());
    readNumber<uint16_t>(); // the zone, which says nothing about the time
    Atom argv[] = { kNullAtom, m_toplevel->core()->doubleToAtom(time) };
    return addUncounted(m_toplevel->getClass(CoreClass::Date)->construct(1, argv).object());
}

Atom Amf0AtomReader::readXmlDocument()
{
    return addUncounted(MakeXmlDocument(m_toplevel, m_stream->readUTFBytes(readNumber<uint32_t>())));
}
