#include "scriptapi/net/PlayerAmf.h"

#include "memory/SerialStream.h"
#include "scriptapi/PlayerObjects.h"
#include "scriptapi/net/Amf0AtomReader.h"
#include "scriptapi/net/Amf0AtomWriter.h"
#include "slvm1/Amf0Serializer.h"
#include "vm/String.h"
#include "vm/abc/Traits.h"

#include <cstring>

bool IsMovieClip(Toplevel* toplevel, Atom value)
{
    return value.isObject() && static_cast<MovieToplevel*>(toplevel)->isInstance<"MovieClip">(value);
}

// --- XML documents of the older kind

static ClassClosure* XmlDocumentClass(Toplevel* toplevel)
{
    auto* const movie = static_cast<MovieToplevel*>(toplevel);
    String* const name = toplevel->core()->internCString("zyrel.xml::XMLDocument");
    const Atom found = movie->findDefinition(movie->playerDomainEnv(), name);
    return found.isObject() ? found.object()->asClassClosure() : nullptr;
}

String* TextOfXmlDocument(Toplevel* toplevel, Atom value)
{
    const Traits* type = value.isObject() ? value.object()->traits() : nullptr;
    while (type && !(type->name && type->name->equalsLatin1("XMLDocument"))) // scopes have no name
        type = type->base;
    const ClassClosure* const cls = type ? XmlDocumentClass(toplevel) : nullptr;
    return cls && cls->isInstance(value) ? toplevel->core()->toStringValue(value) : nullptr;
}

VMObject* MakeXmlDocument(Toplevel* toplevel, String* text)
{
    ClassClosure* const cls = XmlDocumentClass(toplevel);
    if (!cls)
        toplevel->throwReferenceErrorForName(
            ScriptError::ClassNotFound, toplevel->core()->internCString("XMLDocument"));
    Atom argv[] = { kNullAtom, Atom::Of(text) };
    return cls->construct(1, argv).object();
}

// --- AMF 3

bool PlayerAmf3Input::readSpecially(Amf3Marker marker, Atom& value)
{
    if (marker != Amf3Marker::XMLDocument)
        return false;
    uint32_t length;
    if (!readReference(length, value))
        value = addObject(MakeXmlDocument(toplevel(), readText(length)));
    return true;
}

bool PlayerAmf3Output::writeSpecially(Atom value)
{
    if (!value.isObject())
        return false;
    VMObject* const object = value.object();
    if (IsMovieClip(toplevel(), value)) {
        writeMarker(Amf3Marker::Undefined);
        return true;
    }
    if (String* const text = TextOfXmlDocument(toplevel(), value)) {
        writeMarker(Amf3Marker::XMLDocument);
        if (!writeReference(object))
            writeText(text);
        return true;
    }
    // Servers of older content may know no dictionaries.
    constexpr uint32_t kVersionOfDictionaries = 7; // of content since SWF 10
    auto* const host = static_cast<MovieToplevel*>(toplevel())->host();
    if (!object->traits()->isDictionary() || host->chooseSwfCompatVersion() >= kVersionOfDictionaries)
        return false;
    writePlainObject(object);
    return true;
}

// --- Messages and files

void SerialOutput::write(const void* source, uint32_t count)
{
    m_stream.WriteBytes(source, count);
}

void SerialInput::read(void* destination, uint32_t count)
{
    memcpy(destination, m_next, count);
    m_next += count;
    m_left -= count;
}

bool SerialInput::skip(uint8_t marker)
{
    if (m_left == 0 || *m_next != marker)
        return false;
    m_next++;
    m_left--;
    return true;
}

void WriteMessageValue(SerialOutput& out, Amf0AtomWriter& amf0, Atom value, int encoding)
{
    if (encoding != DataStream::kAmf3 || !value.isObject())
        return amf0.writeValue(value);
    out.writeByte(Amf0Serializer::kAmf3);
    out.toplevel()->writeObject(DataStream::kAmf3, &out, value);
}

Atom ReadMessageValue(SerialInput& in, Amf0AtomReader& amf0)
{
    return in.skip(Amf0Serializer::kAmf3) ? in.toplevel()->readObject(DataStream::kAmf3, &in) : amf0.readValue();
}
