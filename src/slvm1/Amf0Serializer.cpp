/*
 * Turns script values into AMF0 bytes and back over a SerialStream, and measures an encoded value
 * without building it. Writing picks a marker with MarkerOf, then writes the body, and containers
 * come back to WriteValue for their members; reading mirrors that path through ReadBody and
 * ReadObject. Both directions number plain objects and arrays in the order they are met, so that a
 * repeated one becomes a two-byte index. The numbering lasts until a call with resets true or the
 * destructor, so values that share it need resets false up to the last. Errors stay in the
 * stream's failed state.
 */
#include "slvm1/Amf0Serializer.h"

#include "memory/ChainHashTable.h"
#include "player/CorePlayer.h"
#include "player/movie/ScriptPlayer.h"
#include "player/script/NameTable.h"
#include "player/script/ScriptCalls.h"
#include "player/script/ScriptClasses.h"
#include "player/script/ScriptMachine.h"
#include "player/script/ScriptValues.h"
#include "player/script/ScriptVariables.h"
#include "runtime/PlayerTrace.h"
#include "slvm1/NativeArguments.h"
#include "slvm1/XmlNode.h"
#include "vm/DateValue.h"

#include <algorithm>
#include <cstring>
#include <vector>

// The root spans only the m_references pointer. The collector reaches the array through it, so
// AddReference can swap in a larger array without registering anything anew.
Amf0Serializer::Amf0Serializer(CorePlayer* player, bool strictArrays)
    : m_player(player)
    , m_strictArrays(strictArrays)
    , m_root(player->collector, &m_references, sizeof m_references)
{
    m_written.init(0);
}

// For reading. Only MarkerOf asks for m_strictArrays, so its value has no bearing here.
Amf0Serializer::Amf0Serializer(CorePlayer* player, const void* data, size_t size)
    : stream(data, size)
    , m_player(player)
    , m_strictArrays(false)
    , m_root(player->collector, &m_references, sizeof m_references)
{
    m_written.init(0);
}

Amf0Serializer::~Amf0Serializer()
{
    ResetReferences();
}

void Amf0Serializer::ResetReferences()
{
    m_written.destroy();
    // The array is kept for the next message, so without this it would go on holding the objects
    // of the last one.
    for (int i = 0; i < m_referenceCount; i++)
        m_references[i].Release();
    m_referenceCount = 0;
}

// The object's index is its position in the array, so writer and reader must call this in the same
// order, before any members are handled.
void Amf0Serializer::AddReference(ScriptObject* object)
{
    if (m_referenceCount == m_referenceCapacity) {
        // Capacity goes 0, 16, 32, 64 and so on.
        const int capacity = std::max(m_referenceCapacity * 2, 16);
        auto* const grown = static_cast<ScriptValue*>(
            m_player->collector->Alloc(size_t(capacity) * sizeof(ScriptValue), kGCZeroFill | kGCPointers));
        for (int i = 0; i < m_referenceCount; i++) {
            grown[i] = m_references[i];
            m_references[i].Release();
        }
        WriteBarrierSlot(&m_references, grown);
        m_referenceCapacity = capacity;
    }
    m_references[m_referenceCount++] = ScriptValue::FromObject(object);
}

void Amf0Serializer::WriteAmf3Value(const ScriptValue&)
{
    TraceAssert();
    stream.SetFailed(); // a value is missing
}

void Amf0Serializer::ReadAmf3Value(ScriptValue&)
{
    TraceAssert();
    stream.SetFailed(); // where the value ends is unknown
}

// ---- Writing

static bool IsFunction(const ScriptValue& value)
{
    return value.IsObject() && value.GetObject()->IsFunction();
}

// The registered class that made the object, also when its movie has gone: what is saved last keeps it.
ScriptObject* Amf0Serializer::ClassOf(ScriptObject* object)
{
    // The second link is tried only if the first is absent. A constructor member that is there but
    // isn't a registered class gives null at once.
    const ScriptValue* maker = object->FindMember(m_player->machine.known.constructor);
    if (!maker)
        maker = object->FindMember(m_player->machine.known.constructorLink);
    ScriptObject* constructor = maker && maker->IsObject() ? maker->GetObject() : nullptr;
    return constructor && constructor->GetRegisteredClassName().IsString() ? constructor : nullptr;
}

// Tells whether a strict array could hold all that would be saved. Members that aren't enumerable
// and functions don't count against it.
bool Amf0Serializer::HasOnlyIndexes(ScriptObject* array) const
{
    ScriptPropertyIterator properties(array);
    while (const ScriptProperty* property = properties.Next()) {
        if ((property->attributes & kDontEnum) || IsFunction(property->value))
            continue;
        char* name = property->name.CopyStringUtf8();
        // The first character after the leading digits must be the terminator: "12" passes, while
        // "1a" stops at the a and "-1" at the minus sign.
        const bool isIndex = name[strspn(name, "0123456789")] == 0;
        FixedFree(name);
        if (!isIndex)
            return false;
    }
    return true;
}

int Amf0Serializer::MarkerOf(const ScriptValue& value)
{
    switch (value.GetKind()) {
    case ScriptValue::kInteger:
    case ScriptValue::kNumber:
        return kNumber;
    case ScriptValue::kString:
    case ScriptValue::kName: {
        char* text = value.CopyStringText();
        // Counted in bytes of text, not characters, as a short string has a 16-bit length: 65535
        // bytes still fit, 65536 need the long form.
        const bool isLong = strlen(text) > 0xffff;
        FixedFree(text);
        return isLong ? kLongString : kString;
    }
    case ScriptValue::kBoolean:
        return kBoolean;
    case ScriptValue::kNull:
        return kNull;
    case ScriptValue::kObject:
        break;
    default:
        return kUndefined;
    }
    ScriptObject* object = value.GetObject();
    uint32_t index;
    // Asked before the kind, so the second meeting of a listed object is a reference whatever it
    // is. Dates and XML are never put in m_written and go out in full each time.
    if (m_written.get(object, &index))
        return kReference;
    switch (object->GetKind()) {
    case ScriptObject::kPlain:
        return ClassOf(object) ? kTypedObject : kObject;
    case ScriptObject::kArray:
        return m_strictArrays && HasOnlyIndexes(object) ? kStrictArray : kEcmaArray;
    case ScriptObject::kDate:
        return kDate;
    case ScriptObject::kXml:
        return kXml;
    case ScriptObject::kSlvm2Value:
        return kAmf3;
    default:
        PlayerTrace("*** not supported data type - will serialize unsupported type***");
        return kUnsupported;
    }
}

void Amf0Serializer::WriteText(const ScriptValue& text, int kind)
{
    char* bytes = m_player->values.ToString(text);
    stream.WriteString(bytes, kind);
    FixedFree(bytes);
}

int Amf0Serializer::WriteValue(const ScriptValue& value, bool resets)
{
    // References end circles, but a long chain of distinct objects would still recurse once per
    // level. This bounds the native stack it takes.
    if (m_depth >= kMaxDepth) {
        stream.SetFailed();
        return kUnsupported;
    }
    m_depth++;
    const int marker = MarkerOf(value);
    if (marker == kAmf3) {
        WriteAmf3Value(value);
    } else {
        stream.WriteByte(uint8_t(marker));
        WriteBody(marker, value);
    }
    m_depth--;
    if (resets)
        ResetReferences();
    return marker;
}

int Amf0Serializer::WriteNamedValue(const ScriptValue& name, const ScriptValue& value, bool resets)
{
    // The name has no marker of its own, only a length and its bytes, so a reader has to know that
    // a name comes next.
    WriteText(name, SerialStream::kShortString);
    return WriteValue(value, resets);
}

void Amf0Serializer::WriteBody(int marker, const ScriptValue& value)
{
    switch (marker) {
    case kNumber:
        stream.WriteDouble(value.GetNumber());
        return;
    case kBoolean:
        stream.WriteByte(value.GetBoolean());
        return;
    case kString:
    case kLongString:
        // The marker doubles as the string kind, which relies on kString and kLongString having
        // the same values as the stream's kShortString and kLongString.
        WriteText(value, marker);
        return;
    case kXml:
        WriteText(value, SerialStream::kLongString);
        return;
    case kDate:
        WriteDate(value.GetObject());
        return;
    case kReference: {
        uint32_t index = 0;
        m_written.get(value.GetObject(), &index);
        stream.WriteU16(uint16_t(index));
        return;
    }
    case kObject:
    case kTypedObject:
    case kEcmaArray:
    case kStrictArray:
        break;
    default:
        return;
    }
    // Listed first, so that what leads back to it becomes a reference.
    ScriptObject* object = value.GetObject();
    // Indexes are written in 16 bits. The object numbered 65535 is still accepted, the one after
    // it fails the stream.
    if (m_referenceCount > 0xffff) {
        stream.SetFailed();
        return;
    }
    // The count before AddReference is the index that call will fill, so these two lines can't
    // change places. The first object gets 0.
    m_written.put(object, uint32_t(m_referenceCount));
    AddReference(object);
    if (marker == kTypedObject) {
        ScriptObject* constructor = ClassOf(object);
        WriteText(constructor ? constructor->GetRegisteredClassName() : m_player->machine.known.empty,
            SerialStream::kShortString);
    }
    if (marker == kStrictArray) {
        WriteElements(object);
        return;
    }
    // The count is the array's length, not its number of members: length 10 with two elements set
    // writes 10 and then two named members.
    if (marker == kEcmaArray)
        stream.WriteU32(uint32_t(object->GetLength()));
    WriteMembers(object);
}

// Own members hide those of the same name further up the prototype chain.
void Amf0Serializer::WriteMembers(ScriptObject* object)
{
    ChainHashTable seen(16);
    // The limit also ends a prototype chain that runs in a circle.
    for (int depth = 0; object && depth < ScriptObject::kMaxProtoDepth; object = object->GetProto(), depth++) {
        ScriptPropertyIterator properties(object);
        while (ScriptProperty* property = properties.Next()) {
            if (property->attributes & kDontEnum)
                continue;
            const ScriptValue name = property->name;
            const ScriptName* known = name.GetName();
            // The name's address stands for its text. Without SWF 7 rules the folded name is used,
            // so "Foo" and "foo" count as one member. The shift needs names to lie at least 8
            // bytes apart.
            const uintptr_t key = uintptr_t(m_player->machine.swf7Rules ? known : known->Folded()) >> 3;
            const ScriptValue* found = object->ReadProperty(property);
            // Only what is written gets into seen, so a function skipped here doesn't hide a plain
            // value of the same name further up.
            if (!found || IsFunction(*found) || seen.Lookup(key))
                continue;
            seen.Insert(key, 1);
            // The value is copied, so that it doesn't depend on the storage behind found while the
            // nested write reads other properties.
            WriteNamedValue(name, ScriptValue(*found), false);
        }
    }
    // An empty name followed by the end mark closes the members; ReadObject stops on that mark.
    stream.WriteU16(0);
    stream.WriteByte(kObjectEnd);
}

void Amf0Serializer::WriteElements(ScriptObject* array)
{
    const int count = std::max(array->GetLength(), 0);
    stream.WriteU32(uint32_t(count));
    LoopGuard guard(*m_player);
    for (int i = 0; i < count && guard.Next(); i++) {
        ScriptValue element;
        // The count is already out, so a hole or a function must still fill its place: 1, hole, 3
        // is written as three values with undefined in the middle.
        if (!array->GetElement(i, element) || IsFunction(element))
            stream.WriteByte(kUndefined);
        else
            WriteValue(element, false);
    }
}

void Amf0Serializer::WriteDate(const ScriptObject* date)
{
    const double time = *date->NativeDataAs<double>();
    stream.WriteDouble(time);
    // The signed minutes go out as two's complement: an offset of -60 becomes 0xFFC4.
    stream.WriteU16(uint16_t(int16_t(TruncateToInt(DateValue::timezoneOffsetMinutes(time)))));
}

// ---- Reading

int Amf0Serializer::ReadValue(ScriptValue& out, bool resets)
{
    const int marker = stream.ReadByte();
    // An end mark nests nothing, so it is let through at the limit. An empty object at the deepest
    // level can thus still be closed, as the writer may produce one.
    if (m_depth >= kMaxDepth && marker != kObjectEnd)
        stream.SetFailed();
    // On failure out keeps what the caller had in it.
    if (stream.Failed())
        return kUnsupported;
    m_depth++;
    ReadBody(marker, out);
    m_depth--;
    if (resets)
        ResetReferences();
    return marker;
}

int Amf0Serializer::ReadNamedValue(ScriptValue& name, ScriptValue& out, bool resets)
{
    const CharString text = stream.ReadString(SerialStream::kShortString);
    name = m_player->values.ToName(m_player->values.MakeString(text.Text()));
    return ReadValue(out, resets);
}

void Amf0Serializer::ReadBody(int marker, ScriptValue& out)
{
    const auto makeText = [this](int kind) {
        const CharString text = stream.ReadString(kind);
        return m_player->values.MakeStringForVersion(text.Text(), m_player->GetSwfVersion());
    };
    switch (marker) {
    case kNumber:
        out = m_player->values.MakeNumberValue(stream.ReadDouble());
        break;
    case kBoolean:
        out = ScriptValue::FromBoolean(stream.ReadByte() != 0);
        break;
    case kString:
    // A clip has the same layout as a short string and is read as its text.
    case kMovieClip:
        out = makeText(SerialStream::kShortString);
        break;
    case kLongString:
        out = makeText(SerialStream::kLongString);
        break;
    case kNull:
        out.SetNull();
        break;
    case kUndefined:
    case kUnsupported:
        out = ScriptValue();
        break;
    case kReference: {
        const int index = stream.ReadU16();
        // The object found may still be filling up, when a member leads back to its own container.
        // An index out of range leaves out unchanged.
        if (index < m_referenceCount)
            out = m_references[index];
        else
            TraceAssert();
        break;
    }
    case kObject:
    case kTypedObject:
    case kEcmaArray:
    case kStrictArray:
        ReadObject(marker, out);
        break;
    case kObjectEnd:
        break;
    case kDate:
        ReadDate(out);
        break;
    case kXml:
        ReadXml(out);
        break;
    case kAmf3:
        ReadAmf3Value(out);
        break;
    default:
        PlayerTrace("Warning: Invalid parser var type %d encountered.\n", marker);
        break;
    }
}

void Amf0Serializer::ReadObject(int marker, ScriptValue& out)
{
    const bool isArray = marker == kEcmaArray || marker == kStrictArray;
    uint32_t count = 0;
    ScriptObject* object;
    ScriptObject* constructor = nullptr;
    if (isArray) {
        count = stream.ReadU32();
        // Each element takes a byte at least. An ECMA array's count is only its length.
        if (marker == kStrictArray && count > stream.Remaining()) {
            stream.SetFailed();
            count = 0;
        }
        object = m_player->classes.NewArray();
        // Lengths are signed, so a count of 0xffffffff becomes 0x7fffffff.
        object->SetLength(int(std::min(count, 0x7fffffffu)), true);
    } else {
        object = ScriptObject::Create(m_player);
        if (marker == kTypedObject) {
            const CharString name = stream.ReadString(SerialStream::kShortString);
            constructor = m_player->classes.FindRegisteredClass(name.Text(), m_player->CurrentContext());
            // Once set, this stays set for later objects. The object itself is still read, as one
            // without its class.
            hasLostClasses |= !constructor;
        }
        const ScriptValue* prototype
            = constructor ? constructor->FindMember(m_player->machine.known.prototype) : nullptr;
        if (constructor) {
            // ClassOf looks for this member first, so the object can be written as typed again.
            // Being hidden, it isn't saved as a member.
            object->DefineMember(
                m_player->machine.known.constructor, ScriptValue::FromObject(constructor), kDontEnum | kDontDelete);
            object->SetProto(prototype && prototype->IsObject() ? prototype->GetObject() : nullptr, 0);
        } else if (marker == kObject || m_player->GetSwfVersion() > 7) {
            // A typed object whose class wasn't found gets Object's class only from SWF 8 on; in
            // older movies it stays as Create made it.
            m_player->classes.SetObjectClass(object, m_player->machine.known.object);
        }
    }
    out = ScriptValue::FromObject(object);
    // Listed before its members are read, as the writer does, so that indexes agree and a member
    // can refer back to it.
    AddReference(object);
    if (marker == kStrictArray) {
        ReadElements(object, count);
        return;
    }
    while (!stream.Failed()) {
        ScriptValue name, value;
        if (ReadNamedValue(name, value, false) == kObjectEnd || stream.Failed())
            break;
        // Others don't say what an object inherits: a loop through its members would end all scripts at a circle.
        if (name.GetName()->Folded() == m_player->machine.known.proto.GetName()->Folded())
            continue;
        if (constructor) // whose class may have setters for them
            object->SetMember(name, value);
        else
            object->DefineMember(name, value);
    }
    // A constructor isn't run on a half-read object, though out still holds what was read so far.
    if (!constructor || stream.Failed())
        return;
    CallRequest request; // its members are in place before it runs
    request.function = ScriptValue::FromObject(constructor);
    request.construct = true;
    // The constructor runs on the object already made, not a new one, since out and the reference
    // list point to it.
    request.object = object;
    m_player->calls.CallFunction(request, nullptr, 0, nullptr);
}

void Amf0Serializer::ReadElements(ScriptObject* array, uint32_t count)
{
    for (uint32_t i = 0; i < count && i < 0x7fffffff; i++) {
        ScriptValue value;
        ReadValue(value, false);
        // ReadObject has held count to the bytes left, and this stops the loop as soon as they run
        // out.
        if (stream.Failed())
            return;
        array->SetElement(int(i), value);
    }
}

// Makes a date through the global Date class, then overwrites its time. If any step fails, out is
// undefined. Dates aren't listed as references, which matches the writer.
void Amf0Serializer::ReadDate(ScriptValue& out)
{
    const double time = stream.ReadDouble();
    stream.ReadU16(); // the zone, which says nothing about the time
    CallRequest request;
    request.construct = true;
    out = ScriptValue();
    ScriptObject* const global = m_player->classes.GetGlobalObject();
    if (!global || !m_player->variables.GetMemberByName(global, "Date", request.function))
        return;
    ScriptValue made;
    m_player->calls.CallFunction(request, nullptr, 0, &made);
    // Content may have put another class in its place.
    if (!made.IsObject() || made.GetObject()->GetKind() != ScriptObject::kDate)
        return;
    *made.GetObject()->NativeDataAs<double>() = time;
    out = made;
}

void Amf0Serializer::ReadXml(ScriptValue& out)
{
    const CharString text = stream.ReadString(SerialStream::kLongString);
    ScriptObject* object = ScriptObject::Create(m_player);
    m_player->classes.SetObjectClassByName(object, "XML");
    // This kind is what makes MarkerOf write the object as XML again.
    object->BecomeNative(ScriptObject::kXml, nullptr, nullptr);
    XmlDocument* document = XmlDocument::Create(m_player);
    document->SetObject(object);
    document->Parse(text.Text());
    out = ScriptValue::FromObject(object);
}

// ---- Passing over

size_t MeasureAmf0Value(const void* data, size_t size)
{
    // Returns how many bytes the first value takes, or 0 if it is cut short or holds AMF3. Open
    // containers are kept in a vector, so deep nesting costs no native stack. An object with the
    // one member a = true measures 9: marker 1, name 3, value 2, empty name 2, end mark 1.
    constexpr uint64_t kMembers = UINT64_MAX; // up to their end mark
    using enum AmfMarker::Number;
    SerialStream in(data, size);
    std::vector<uint64_t> left = { 1 }; // values of each container that is open, the inner ones last
    while (!left.empty() && !in.Failed()) {
        // A container with nothing left is closed on the next turn; the loop ends once the
        // outermost entry has gone.
        if (left.back() == 0) {
            left.pop_back();
            continue;
        }
        // Named members are never counted down; only an end mark closes them.
        if (left.back() == kMembers)
            in.ReadBytes(in.ReadU16()); // the name
        else
            left.back()--;
        switch (in.ReadByte()) {
        case kNumber:
            in.ReadBytes(8);
            break;
        case kBoolean:
            in.ReadBytes(1);
            break;
        case kString:
        case kMovieClip:
            in.ReadBytes(in.ReadU16());
            break;
        case kReference:
            in.ReadBytes(2);
            break;
        case kDate:
            // Eight bytes of time and two of zone.
            in.ReadBytes(10);
            break;
        case kLongString:
        case kXml:
            in.ReadBytes(in.ReadU32());
            break;
        case kStrictArray:
            // A 32-bit count can't be mistaken for kMembers. One that is too large runs off the
            // end and fails the stream.
            left.push_back(in.ReadU32());
            break;
        case kTypedObject:
            in.ReadBytes(in.ReadU16());
            left.push_back(kMembers);
            break;
        case kEcmaArray:
            // The length is passed over, as the end mark decides where the members stop.
            in.ReadBytes(4);
            left.push_back(kMembers);
            break;
        case kObject:
            left.push_back(kMembers);
            break;
        case kObjectEnd:
            // In a strict array or on its own, an end mark is just a value of one byte, already
            // taken off the count above.
            if (left.back() == kMembers)
                left.pop_back();
            break;
        case kAmf3:
            return 0;
        default:
            break; // a mark alone
        }
    }
    return in.Failed() ? 0 : in.Position();
}
