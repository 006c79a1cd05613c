#include "tools/meetingserver/Amf3.h"

#include "memory/AmfMarkers.h"
#include "tools/meetingserver/Amf.h"

#include <cstdint>
#include <deque>
#include <vector>

namespace {

using enum AmfMarker::Number;

constexpr int kMaxDepth = 256;

class Translator {
public:
    // References make much of little: beyond that nothing more is written.
    explicit Translator(size_t mostBytes)
        : m_mostBytes(mostBytes)
    {
    }

    // One value of AMF 3, which begins a count of references of its own. False: it is damaged, or nobody knows where
    // it ends.
    bool Take(std::string_view& in);
    void Write(std::string_view bytes);
    bool HasRoom() const { return m_hasRoom; }

    std::string out;

private:
    // What the value may refer to: an object by its index in AMF 0, all else is written anew. Neither: undefined.
    struct Known {
        int index = -1;
        size_t start = 0, size = 0; // in out
    };
    struct Type {
        std::string_view name;
        std::vector<std::string_view> members;
        bool isExternal;
        bool hasMore;
    };

    void Value();
    void Body(Amf3Marker marker);
    void Object(uint32_t head);
    void Array(uint32_t count);
    void Dictionary(uint32_t count);
    void Vector(Amf3Marker marker, uint32_t count);
    void Members();
    bool TakeReference(uint32_t& head); // false: the thing itself follows
    std::string_view Text();
    std::string_view Bytes(size_t count);
    uint32_t Count() { return Bytes(0), m_in.Amf3Number(); }
    Type* TypeOf(uint32_t head);

    void WriteMarker(int marker) { Write(std::string(1, char(marker))); }
    void WriteNumber(double value) { Write(AmfWriter().Number(value).bytes); }
    void WriteName(std::string_view name) { Write(AmfWriter().Name(name).bytes); }
    void WriteText(int marker, std::string_view text, int lengthBytes);
    void WriteList(uint32_t count);
    void WriteEnd() { Write(AmfWriter().EndObject().bytes); }
    void NoteObject();

    AmfReader m_in { {} };
    const size_t m_mostBytes;
    bool m_hasRoom = true;
    bool m_isGood = true;
    int m_depth = 0;
    int m_unwritten = 0; // values around this one that have no place in AMF 0
    int m_objects = 0;   // written, in all values
    std::vector<std::string_view> m_texts;
    std::vector<Known> m_known;
    std::deque<Type> m_types; // which stay in place when values bring further ones
};

bool Translator::Take(std::string_view& in)
{
    m_in.rest = in;
    m_texts.clear();
    m_known.clear();
    m_types.clear();
    Value();
    in = m_in.rest;
    return m_isGood;
}

// --- Writing

void Translator::Write(std::string_view bytes)
{
    m_hasRoom = m_hasRoom && out.size() + bytes.size() <= m_mostBytes;
    if (m_hasRoom && !m_unwritten)
        out += bytes;
}

void Translator::WriteText(int marker, std::string_view text, int lengthBytes)
{
    std::string head(1, char(marker));
    AppendBig(head, text.size(), lengthBytes);
    Write(head);
    Write(text);
}

void Translator::WriteList(uint32_t count)
{
    NoteObject();
    Write(AmfWriter().BeginArray(count).bytes);
}

void Translator::NoteObject()
{
    constexpr int kMostIndexes = 1 << 16;
    m_known.push_back({ m_unwritten || m_objects >= kMostIndexes ? -1 : m_objects });
    m_objects += !m_unwritten;
}

// --- Reading

std::string_view Translator::Bytes(size_t count)
{
    m_isGood = m_isGood && count <= m_in.rest.size();
    return m_isGood ? m_in.Bytes(count) : std::string_view();
}

std::string_view Translator::Text()
{
    const uint32_t head = Count();
    const size_t index = head >> 1;
    if (head & 1) {
        const std::string_view text = Bytes(index);
        if (!text.empty())
            m_texts.push_back(text);
        return text;
    }
    m_isGood = m_isGood && index < m_texts.size();
    return m_isGood ? m_texts[index] : std::string_view();
}

bool Translator::TakeReference(uint32_t& head)
{
    head = Count();
    const bool isHere = head & 1;
    head >>= 1;
    m_isGood = m_isGood && (isHere || head < m_known.size());
    if (!m_isGood || isHere)
        return !m_isGood;
    const Known known = m_known[head];
    if (known.index >= 0) {
        WriteMarker(kReference);
        std::string index;
        AppendBig(index, uint64_t(known.index), 2);
        Write(index);
    } else if (known.size) {
        Write(std::string_view(out).substr(known.start, known.size)); // which has no room for all of many
    } else {
        WriteMarker(kUndefined);
    }
    return true;
}

void Translator::Value()
{
    const std::string_view marker = Bytes(1);
    m_isGood = m_isGood && m_depth < kMaxDepth;
    if (!m_isGood)
        return;
    m_depth++;
    Body(Amf3Marker(marker[0]));
    m_depth--;
}

void Translator::Body(Amf3Marker marker)
{
    uint32_t head = 0;
    const size_t start = out.size();
    switch (marker) {
    case Amf3Marker::Undefined:
        return WriteMarker(kUndefined);
    case Amf3Marker::Null:
        return WriteMarker(kNull);
    case Amf3Marker::False:
    case Amf3Marker::True:
        WriteMarker(kBoolean);
        return WriteMarker(marker == Amf3Marker::True);
    case Amf3Marker::Integer:
        return WriteNumber(int32_t(Count() << 3) >> 3);
    case Amf3Marker::Double:
        WriteMarker(kNumber);
        return Write(Bytes(8));
    case Amf3Marker::String: {
        const std::string_view text = Text();
        return text.size() > 0xFFFF ? WriteText(kLongString, text, 4) : WriteText(kString, text, 2);
    }
    case Amf3Marker::Date:
        if (TakeReference(head))
            return;
        WriteMarker(kDate);
        Write(Bytes(8));
        Write(std::string(2, '\0')); // the zone
        return m_known.push_back({ -1, start, out.size() - start });
    case Amf3Marker::XMLDocument:
    case Amf3Marker::XML:
        if (TakeReference(head))
            return;
        WriteText(kXml, Bytes(head), 4);
        return m_known.push_back({ -1, start, out.size() - start });
    case Amf3Marker::ByteArray:
        if (TakeReference(head))
            return;
        Bytes(head);
        WriteMarker(kUndefined);
        return m_known.push_back({});
    case Amf3Marker::Array:
        return TakeReference(head) ? void() : Array(head);
    case Amf3Marker::Object:
        return TakeReference(head) ? void() : Object(head);
    case Amf3Marker::VectorInt:
    case Amf3Marker::VectorUint:
    case Amf3Marker::VectorDouble:
    case Amf3Marker::VectorObject:
        return TakeReference(head) ? void() : Vector(marker, head);
    case Amf3Marker::Dictionary:
        return TakeReference(head) ? void() : Dictionary(head);
    }
    m_isGood = false;
}

// Up to the one without a name.
void Translator::Members()
{
    for (std::string_view name = Text(); !name.empty(); name = Text()) {
        WriteName(name);
        Value();
    }
}

void Translator::Array(uint32_t count)
{
    const std::string_view before = m_in.rest;
    const size_t texts = m_texts.size();
    if (Text().empty()) { // it has elements only
        WriteList(count);
        for (uint32_t i = 0; i < count && m_isGood; i++)
            Value();
        return;
    }
    m_in.rest = before;
    m_texts.resize(texts);
    NoteObject();
    WriteMarker(kEcmaArray);
    std::string length;
    AppendBig(length, count, 4);
    Write(length);
    Members();
    for (uint32_t i = 0; i < count && m_isGood; i++) {
        WriteName(std::to_string(i));
        Value();
    }
    WriteEnd();
}

void Translator::Vector(Amf3Marker marker, uint32_t count)
{
    Bytes(1); // whether its length is fixed
    if (marker == Amf3Marker::VectorObject)
        Text(); // what it may hold
    WriteList(count);
    for (uint32_t i = 0; i < count && m_isGood; i++) {
        if (marker == Amf3Marker::VectorObject) {
            Value();
        } else if (marker == Amf3Marker::VectorDouble) {
            WriteMarker(kNumber);
            Write(Bytes(8));
        } else {
            const auto number = uint32_t(AmfReader(Bytes(4)).Big(4));
            WriteNumber(marker == Amf3Marker::VectorInt ? double(int32_t(number)) : double(number));
        }
    }
}

// Members have texts for names: what others lead to is left out.
void Translator::Dictionary(uint32_t count)
{
    Bytes(1); // whether it holds its keys
    NoteObject();
    WriteMarker(kObject);
    for (uint32_t i = 0; i < count && m_isGood; i++) {
        const bool isText = !m_in.rest.empty() && m_in.rest[0] == char(Amf3Marker::String);
        if (isText)
            Bytes(1);
        const std::string_view name = isText ? Text() : std::string_view();
        const bool isUnwritten = name.empty();
        m_unwritten += isUnwritten;
        if (!isText)
            Value();
        WriteName(name);
        Value();
        m_unwritten -= isUnwritten;
    }
    WriteEnd();
}

Translator::Type* Translator::TypeOf(uint32_t head)
{
    const size_t index = head >> 1;
    if (!(head & 1)) {
        m_isGood = m_isGood && index < m_types.size();
        return m_isGood ? &m_types[index] : nullptr;
    }
    Type type { Text(), {}, bool(index & 1), bool(index & 2) };
    for (size_t left = index >> 2; left && m_isGood; left--)
        type.members.push_back(Text());
    m_isGood = m_isGood && !type.isExternal; // only its class knows how long it is
    m_types.push_back(std::move(type));
    return m_isGood ? &m_types.back() : nullptr;
}

void Translator::Object(uint32_t head)
{
    const Type* const type = TypeOf(head);
    if (!type)
        return;
    NoteObject();
    WriteMarker(type->name.empty() ? kObject : kTypedObject);
    if (!type->name.empty())
        WriteName(type->name);
    for (const std::string_view member : type->members) {
        if (!m_isGood)
            return;
        WriteName(member);
        Value();
    }
    if (type->hasMore)
        Members();
    WriteEnd();
}

} // namespace

std::string ToAmf0(std::string_view values, size_t room)
{
    Translator translator(room);
    while (!values.empty()) {
        if (values[0] != kAmf3) {
            AmfReader in(values);
            const std::string_view value = in.Value();
            translator.Write(value.empty() ? values : value); // a damaged one is the receiver's business
            values = in.rest;
            continue;
        }
        values.remove_prefix(1);
        const size_t before = translator.out.size();
        if (!translator.Take(values) || !translator.HasRoom()) {
            translator.out.resize(before);
            return translator.out + char(kUndefined);
        }
    }
    return std::move(translator.out);
}

size_t SizeOfAmf3(std::string_view value)
{
    std::string_view rest = value;
    return Translator(0).Take(rest) ? value.size() - rest.size() : 0;
}
