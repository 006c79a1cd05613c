/*
 * Stores the properties of script objects and builds reads, writes, deletion, inheritance, array
 * lengths and native data on them. A write passes through StoreMember: watch point first, then the
 * own property, an inherited setter, or a new place in the table. A read climbs the __proto__
 * chain in FindProperty, and ReadProperty runs a getter where there is one. Rarer state sits in an
 * extension allocated on first need. Pointers to table properties go stale when DefineProperty
 * replaces the table, so look them up again after anything that may add properties.
 */
#include "player/ScriptObject.h"

#include "host/runtime/PlayerTrace.h"
#include "memory/CharString.h"
#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/SParser.h"
#include "player/ScriptPlayer.h"
#include "player/ScriptThread.h"

#include <algorithm>
#include <climits>
#include <cstring>

// A getter and a setter: functions, or two methods of a native routine.
struct PropertyAccessor : CollectedObject {
    ScriptValue getter;
    ScriptValue setter;
    // When set, this routine serves both reading and writing, told apart by the method id, and the
    // getter and setter values are ignored.
    NativeRoutine routine = nullptr;
    int getterId = 0;
    int setterId = 0;
};

// The properties, in the order of their creation, and behind them an index by name
// once there are many. What was deleted leaves a place without a name.
struct ScriptObject::PropertyTable {
    // Capacity decides, not the number of live properties: a table of 8 places has no index, one
    // of 16 has.
    static constexpr int kUnindexed = 8; // a short table is searched from the front

    int32_t capacity;
    int32_t count; // places in use, deleted ones included
    // Lets DefineProperty choose between a larger table and one of the same size without the gaps.
    int32_t live;
    uint32_t lastSerial;

    // Entries and index follow the header in one allocation, so Size must be kept in step with
    // this layout.
    ScriptProperty* Entries() { return reinterpret_cast<ScriptProperty*>(this + 1); }
    uint32_t* Index() { return reinterpret_cast<uint32_t*>(Entries() + capacity); } // place + 1; 2 x capacity slots
    bool HasIndex() const { return capacity > kUnindexed; }
    // Works as a mask because capacity is a power of two: tables start at 4 places and double.
    // With 16 places there are 32 slots and the mask is 31.
    uint32_t IndexMask() const { return uint32_t(capacity) * 2 - 1; }

    static size_t Size(int capacity)
    {
        const size_t index = capacity > kUnindexed ? size_t(capacity) * 2 * sizeof(uint32_t) : 0;
        return sizeof(PropertyTable) + size_t(capacity) * sizeof(ScriptProperty) + index;
    }
    void AddToIndex(int place)
    {
        // Hashing the folded name puts spellings that differ only in case on the same probe path,
        // so one index serves both case rules.
        uint32_t slot = ScriptName::Of(Entries()[place].name)->Folded()->Hash() & IndexMask();
        // An empty slot is sure to turn up, since there are twice as many slots as places.
        while (Index()[slot])
            slot = (slot + 1) & IndexMask();
        Index()[slot] = uint32_t(place) + 1;
    }
};

// Compares words and folded names, not characters. With case-sensitive rules, two different words
// count as different names, so a spelling must not exist as two separate name objects.
static bool SameName(const ScriptValue& a, const ScriptValue& b, bool caseSensitive)
{
    if (a.Word() == b.Word())
        return true;
    return !caseSensitive && ScriptName::Of(a)->Folded() == ScriptName::Of(b)->Folded();
}

// The number that a name spells as an array index, else -1.
static int ArrayIndex(const ScriptValue& name)
{
    int length;
    const char16_t* units = name.GetString()->GetBuffer(&length);
    // Ten digits are enough for any int, and the limit keeps the sum below within 64 bits. "0" is
    // an index, but "07" and the empty name are not.
    if (length == 0 || length > 10 || (units[0] == '0' && length > 1))
        return -1;
    int64_t number = 0;
    for (int i = 0; i < length; i++) {
        if (units[i] < '0' || units[i] > '9')
            return -1;
        number = number * 10 + (units[i] - '0');
    }
    // INT_MAX itself is refused so that index + 1 still fits as a length: "2147483646" is the
    // highest index, "2147483647" gives -1.
    return number < INT_MAX ? int(number) : -1;
}

// ---- Life

ScriptObject* ScriptObject::Create(CorePlayer* player)
{
    return new (player->collector, kGCScannedObject) ScriptObject(player);
}

ScriptObject::ScriptObject(CorePlayer* player)
{
    // The links carry their names from the start so that FindLink can match them. While their
    // values are undefined, FindOwn treats them as absent.
    m_proto.name = player->known.proto;
    m_constructorLink.name = player->known.constructorLink;
    SetSecurityContext(player->CurrentContext());
}

ScriptObject::~ScriptObject()
{
    if (m_extension) {
        // Data that belongs to the collector is not handed to the native destructor;
        // SetNativeObject sets the mark for that.
        if (m_extension->destructor && !m_extension->dataIsCollected)
            m_extension->destructor(reinterpret_cast<void*>(m_extension->data));
        for (WatchPoint* watch = m_extension->watchPoints; watch; watch = watch->next) {
            // Gives back the count that Watch took; AddInterface's counts are returned further
            // down.
            DecrementCount(watch->callback);
            watch->userData.Release();
        }
        for (int i = 0; i < m_extension->interfaceCount; i++)
            DecrementCount(m_extension->interfaces[i]);
    }
    for (int i = 0; m_table && i < m_table->count; i++)
        m_table->Entries()[i].value.Release();
}

CorePlayer* ScriptObject::GetPlayer() const
{
    return CorePlayer::Of(this);
}

bool ScriptObject::IsFunction() const
{
    return GetNativeFunction() != nullptr;
}

// Most callers that only read check m_extension for null instead of calling this, so that plain
// objects stay small.
ScriptObject::Extension* ScriptObject::EnsureExtension()
{
    if (!m_extension) {
        Collector* collector = Collector::Of(this);
        void* memory = collector->Alloc(sizeof(Extension), kGCZeroFill | kGCPointers);
        Extension* extension = new (memory) Extension {};
        extension->serialIndex = -1;
        Collector::WriteBarrier(collector, this, &m_extension, extension);
    }
    return m_extension;
}

// ---- The table

void ScriptObject::ReplaceTable(int capacity)
{
    // Moves the named places, in order, into a new table. Since gaps are left behind, calling it
    // with the present capacity tidies the table. Pointers into the old table must not be used
    // afterwards.
    Collector* collector = Collector::Of(this);
    auto* table
        = static_cast<PropertyTable*>(collector->Alloc(PropertyTable::Size(capacity), kGCZeroFill | kGCPointers));
    table->capacity = capacity;
    PropertyTable* old = m_table;
    for (int i = 0; old && i < old->count; i++) {
        ScriptProperty& from = old->Entries()[i];
        if (from.name.IsUndefined())
            continue;
        // The words move: the references that they hold stay counted.
        const int place = table->count++;
        ScriptProperty& to = table->Entries()[place];
        to.name = from.name;
        // CopyRaw goes round the write barrier, so a collector in the middle of marking has to be
        // shown the value here. The mask strips the three low kind bits to leave the address.
        if (collector->IsMarking())
            collector->TraceWord(from.value.Word() & ~7u);
        to.value.CopyRaw(from.value);
        // Blanks the old place so that the reference has a single holder again.
        from.value.CopyRaw(ScriptValue());
        to.attributes = from.attributes;
        to.flags = from.flags;
        // Serial numbers travel with their properties, because an iterator finds its place again
        // by them.
        to.serial = from.serial;
        if (table->HasIndex())
            table->AddToIndex(place);
    }
    table->live = table->count;
    table->lastSerial = old ? old->lastSerial : 0;
    // The new table is attached only once it is filled, so the object never points to a half-built
    // one.
    Collector::WriteBarrier(collector, this, &m_table, table);
}

ScriptProperty* ScriptObject::FindInTable(const ScriptValue& name) const
{
    PropertyTable* table = m_table;
    if (!table)
        return nullptr;
    // The player's rules decide on case for the whole lookup; the table itself is the same either
    // way.
    const bool caseSensitive = GetPlayer()->swf7Rules;
    ScriptProperty* entries = table->Entries();
    if (!table->HasIndex()) {
        for (int i = 0; i < table->count; i++) {
            if (!entries[i].name.IsUndefined() && SameName(entries[i].name, name, caseSensitive))
                return &entries[i];
        }
        return nullptr;
    }
    const uint32_t mask = table->IndexMask();
    // Probing stops at the first empty slot. Deleted properties keep their slots, otherwise a name
    // stored further along the same path would no longer be found.
    for (uint32_t slot = ScriptName::Of(name)->Folded()->Hash() & mask;; slot = (slot + 1) & mask) {
        const uint32_t place = table->Index()[slot];
        if (!place)
            return nullptr;
        ScriptProperty& entry = entries[place - 1];
        // A slot may lead to a deleted place, whose name is undefined, or to another name that
        // collided with this one; both are passed over.
        if (!entry.name.IsUndefined() && SameName(entry.name, name, caseSensitive))
            return &entry;
    }
}

// The two links that every object has without a place in its table.
ScriptProperty* ScriptObject::FindLink(const ScriptValue& name) const
{
    const bool caseSensitive = GetPlayer()->swf7Rules;
    for (const ScriptProperty* link : { &m_proto, &m_constructorLink }) {
        if (SameName(name, link->name, caseSensitive))
            return const_cast<ScriptProperty*>(link);
    }
    return nullptr;
}

// Looks in the table first and then at the two links. A link without a value counts as missing,
// although DefineProperty can still hand it out. Hidden properties are returned too; callers test
// IsHidden where it matters.
ScriptProperty* ScriptObject::FindOwn(const ScriptValue& name) const
{
    if (ScriptProperty* property = FindInTable(name))
        return property;
    ScriptProperty* link = FindLink(name);
    return link && !link->value.IsUndefined() ? link : nullptr;
}

// Each version bit hides the property from movies older than that version, so with several bits
// the highest one decides. With kFromSwf7, a version 6 movie does not see the property and a
// version 7 movie does.
bool ScriptObject::IsHidden(const ScriptProperty& property) const
{
    constexpr int kVersionBits = kFromSwf6 | kFromSwf7 | kFromSwf8 | kFromSwf9 | kFromSwf10;
    if (!(property.attributes & kVersionBits)) [[likely]]
        return false;
    const int version = GetPlayer()->GetSwfVersion();
    return ((property.attributes & kFromSwf6) && version < 6) || ((property.attributes & kFromSwf7) && version < 7)
        || ((property.attributes & kFromSwf8) && version < 8) || ((property.attributes & kFromSwf9) && version < 9)
        || ((property.attributes & kFromSwf10) && version < 10);
}

// Climbs from this object through its prototypes, or stops after the first object if own is set.
// The holder is written only on success.
ScriptProperty* ScriptObject::FindProperty(const ScriptValue& name, bool own, ScriptObject** holder)
{
    ScriptObject* object = this;
    // The depth limit ends the search when prototypes form a ring.
    for (int depth = 0; object && depth < kMaxProtoDepth; depth++) {
        ScriptProperty* property = object->FindOwn(name);
        // A hidden property does not end the search: one of the same name further up may still be
        // found.
        if (property && !object->IsHidden(*property)) {
            if (holder)
                *holder = object;
            return property;
        }
        if (own)
            return nullptr;
        object = object->ProtoObject();
    }
    return nullptr;
}

// Returns the place for a name and creates it if needed. An existing table property comes back
// unchanged, attributes included, so callers that insist on theirs must set them afterwards.
ScriptProperty* ScriptObject::DefineProperty(const ScriptValue& name, int attributes)
{
    if (ScriptProperty* present = FindInTable(name))
        return present;
    if (ScriptProperty* link = FindLink(name)) {
        // A link never gets a place in the table; it only gains the attributes.
        link->attributes |= uint16_t(attributes);
        return link;
    }
    if (!m_table)
        ReplaceTable(4);
    else if (m_table->count == m_table->capacity)
        ReplaceTable(m_table->live * 2 > m_table->capacity ? m_table->capacity * 2 : m_table->capacity);
    const int place = m_table->count++;
    ScriptProperty& property = m_table->Entries()[place];
    property.name = name;
    property.value.CopyRaw(ScriptValue());
    property.attributes = uint16_t(attributes);
    property.flags = 0;
    // Numbering starts at 1, which leaves 0 to the iterator for "nothing visited yet".
    property.serial = ++m_table->lastSerial;
    m_table->live++;
    if (m_table->HasIndex())
        m_table->AddToIndex(place);
    return &property;
}

// Empties the place without moving others, so loops over the table may call it. The index slot and
// the place in count stay until ReplaceTable runs.
void ScriptObject::RemoveProperty(ScriptProperty* property)
{
    property->value.Release();
    // The links are fixed members: an undefined value is all that marks them as gone.
    if (property == &m_proto || property == &m_constructorLink)
        return;
    property->name.Release();
    property->flags = 0;
    m_table->live--;
}

// ---- Reading

ScriptValue* ScriptObject::ReadProperty(ScriptProperty* property)
{
    if (!property->HasAccessor())
        return &property->value;
    CorePlayer* player = GetPlayer();
    // Getter results go into a ring of scratch values, so that nested reads do not overwrite each
    // other at once. The slot is reused later; callers must copy the result if they keep it.
    ScriptValue& result = player->scratch[player->scratchIndex++ % std::size(player->scratch)];
    const auto* accessor = FromWord<PropertyAccessor>(property->value.Word());
    // Clears what an earlier read left in the slot.
    result = ScriptValue();
    if (accessor->routine) {
        NativeCallRecord call;
        call.player = player;
        call.thread = player->runningMovie;
        // The getter sees the object on which the read began, even if the accessor was found on a
        // prototype.
        call.thisValue.InitObject(this);
        call.method = accessor->getterId;
        accessor->routine(&call);
        result = call.result;
    } else {
        CallRequest request;
        request.thisValue.InitObject(this);
        request.function = accessor->getter;
        player->CallFunction(request, nullptr, 0, &result);
    }
    return &result;
}

// The pointer leads either to the property's own storage or to a scratch slot, so it is good for
// immediate use only. Null means that no visible property was found.
ScriptValue* ScriptObject::FindMember(const ScriptValue& name)
{
    ScriptProperty* property = FindProperty(name, false);
    return property ? ReadProperty(property) : nullptr;
}

ScriptValue* ScriptObject::FindMemberByName(const char* name)
{
    return FindMember(GetPlayer()->MakeName(name));
}

// ---- Writing

bool ScriptObject::CallSetter(ScriptProperty* property, const ScriptValue& value)
{
    CorePlayer* player = GetPlayer();
    const auto* accessor = FromWord<PropertyAccessor>(property->value.Word());
    // The call gets its own copy, because the argument list is handed over as writable while the
    // caller's value is const.
    ScriptValue argument = value;
    if (accessor->routine) {
        NativeCallRecord call;
        call.player = player;
        call.thread = player->runningMovie;
        call.thisValue.InitObject(this);
        call.method = accessor->setterId;
        call.arguments = &argument;
        call.argumentCount = 1;
        accessor->routine(&call);
        return true;
    }
    // A property without a setter refuses the write; StoreMember ignores this answer, so the
    // script notices nothing.
    if (!accessor->setter.IsObject())
        return false;
    CallRequest request;
    request.thisValue.InitObject(this);
    request.function = accessor->setter;
    return player->CallFunction(request, &argument, 1, nullptr);
}

// Lets a watch point replace the value about to be stored. At most one callback runs, the first
// whose name matches under its own case rule.
void ScriptObject::RunWatchPoint(const ScriptValue& name, ScriptValue& value)
{
    if (!m_extension)
        return;
    for (WatchPoint* watch = m_extension->watchPoints; watch; watch = watch->next) {
        if (!SameName(watch->name, name, watch->caseSensitive != 0))
            continue;
        const ScriptProperty* property = FindOwn(name);
        CallRequest request;
        request.thisValue.InitObject(this);
        request.function.InitObject(watch->callback);
        // The callback receives the name, old value, new value and user data. For an accessor the
        // old value is undefined, so no getter runs just for this.
        const ScriptValue arguments[]
            = { name, property && !property->HasAccessor() ? property->value : ScriptValue(), value, watch->userData };
        ScriptValue result;
        GetPlayer()->CallFunction(request, arguments, 4, &result);
        // The callback's result is what gets stored, so one that leaves it undefined makes the
        // property undefined.
        value = result;
        return;
    }
}

// Writing the identical word does not set kSyncChanged, so only real changes are marked.
void ScriptObject::StoreValue(ScriptProperty* property, const ScriptValue& value)
{
    if (property->value.Word() == value.Word())
        return;
    property->value = value;
    property->flags |= ScriptProperty::kSyncChanged;
}

void ScriptObject::StoreMember(const ScriptValue& name, const ScriptValue& given, int attributes, bool asNative)
{
    CorePlayer* player = GetPlayer();
    // Access is checked only while actions are running; calls made without an action frame skip
    // the check.
    if (!name.IsName() || (player->actionFrame && !player->CanAccessObject(this, 0)))
        return;
    ScriptValue value = given;
    // Runs before the lookup because the callback may add or delete properties, which would leave
    // a property pointer stale.
    RunWatchPoint(name, value);

    ScriptProperty* property = FindOwn(name);
    if (!property) {
        // A setter further up serves all that inherit it.
        ScriptProperty* inherited = FindProperty(name, false);
        // The inherited setter is called on this object, not on the prototype that holds it. An
        // inherited plain value is shadowed by a new own property instead.
        if (inherited && inherited->HasAccessor()) {
            CallSetter(inherited, value);
            return;
        }
        // The given attributes count only here, when the property is new; an existing one keeps
        // its own.
        property = DefineProperty(name, attributes);
    } else if (property->HasAccessor()) {
        CallSetter(property, value);
        return;
    } else if (!asNative && (property->attributes & kReadOnly)) {
        return;
    }
    StoreValue(property, value);

    if (m_kind == kArray) {
        const int index = ArrayIndex(name);
        // Storing element "7" in an array of length 3 raises the length to 8.
        if (index >= 0 && index >= GetLength())
            SetLength(index + 1, true);
        else if (index < 0 && SameName(name, player->known.length, player->swf7Rules))
            DropElementsFrom(player->ToInteger(value));
    }
}

void ScriptObject::SetMember(const ScriptValue& name, const ScriptValue& value, int attributes)
{
    StoreMember(name, value, attributes, false);
}

// The way in for native code: it may overwrite read-only properties, but watch points, setters and
// the access check still apply.
void ScriptObject::SetMemberByName(const char* name, const ScriptValue& value, int attributes)
{
    StoreMember(GetPlayer()->MakeName(name), value, attributes, true);
}

void ScriptObject::SetStringMemberByName(const char* name, const char* text, int attributes)
{
    SetMemberByName(name, GetPlayer()->MakeString(text), attributes);
}

void ScriptObject::SetNumberMemberByName(const char* name, double number, int attributes)
{
    SetMemberByName(name, GetPlayer()->MakeNumberValue(number), attributes);
}

void ScriptObject::SetBooleanMemberByName(const char* name, bool value, int attributes)
{
    SetMemberByName(name, ScriptValue::FromBoolean(value), attributes);
}

// Deletes own properties only, never inherited ones. False means that access was denied, or that
// the property is missing, hidden or protected by kDontDelete.
bool ScriptObject::DeleteMember(const ScriptValue& name)
{
    CorePlayer* player = GetPlayer();
    if (player->actionFrame && !player->CanAccessObject(this, 0))
        return false;
    ScriptProperty* property = FindOwn(name);
    if (!property || IsHidden(*property) || (property->attributes & kDontDelete))
        return false;
    RemoveProperty(property);
    return true;
}

// ---- Getters, setters, watch points

bool ScriptObject::DefineAccessor(const ScriptValue& name, PropertyAccessor* accessor, int attributes)
{
    if (!name.IsName())
        return false;
    ScriptProperty* property = DefineProperty(name, attributes);
    // DefineProperty leaves an existing property's attributes alone, so they are set again here.
    property->attributes = uint16_t(attributes);
    // Lets go of the former value properly before the slot is overwritten with a raw address.
    property->value = ScriptValue();
    // An address without kind bits reads as a number and is never counted.
    WriteBarrierSlot(reinterpret_cast<uint32_t*>(&property->value), ToWord(accessor));
    property->flags |= ScriptProperty::kAccessor;
    return true;
}

bool ScriptObject::AddGetterSetter(const ScriptValue& name, ScriptObject* getter, ScriptObject* setter, int attributes)
{
    // A getter is required, a setter is not; without one the property cannot be written by script.
    if (!getter || !getter->IsFunction() || (setter && !setter->IsFunction()))
        return false;
    PropertyAccessor* accessor = new (Collector::Of(this), kGCZeroFill | kGCPointers | kGCFinalize) PropertyAccessor;
    accessor->getter.InitObject(getter);
    if (setter)
        accessor->setter.InitObject(setter);
    return DefineAccessor(name, accessor, attributes);
}

void ScriptObject::AddNativeProperty(const char* name, NativeRoutine routine, int getterId, int setterId)
{
    PropertyAccessor* accessor = new (Collector::Of(this), kGCZeroFill | kGCPointers | kGCFinalize) PropertyAccessor;
    accessor->routine = routine;
    accessor->getterId = getterId;
    accessor->setterId = setterId;
    DefineAccessor(GetPlayer()->MakeName(name), accessor, 0);
}

// The names lie one after another, each ended by a zero, with an empty name at the end. For "a"
// and "b" with firstId 10, a gets the ids 10 and 11, b gets 12 and 13.
void ScriptObject::AddNativeProperties(const char* names, NativeRoutine routine, int firstId)
{
    const ScriptProperty* first = FindOwn(GetPlayer()->MakeName(names));
    // If the first name already has an accessor, the whole group is taken as defined.
    if (first && first->HasAccessor())
        return;
    for (; *names; names += strlen(names) + 1, firstId += 2)
        AddNativeProperty(names, routine, firstId, firstId + 1);
}

bool ScriptObject::Watch(
    const ScriptValue& name, ScriptObject* callback, const ScriptValue& userData, bool caseSensitive)
{
    // Checked before Unwatch, so a refused call leaves an earlier watch point in place.
    if (!name.IsName() || !callback || !callback->IsFunction())
        return false;
    // Drops the watch point that matches this name. It is compared under the old one's case rule,
    // so a case-sensitive watch on another spelling stays.
    Unwatch(name);
    Collector* collector = Collector::Of(this);
    WatchPoint* watch = new (collector->Alloc(sizeof(WatchPoint), kGCZeroFill | kGCPointers)) WatchPoint {};
    watch->name = name;
    watch->userData = userData;
    watch->caseSensitive = caseSensitive;
    Collector::WriteBarrierCounted(collector, watch, &watch->callback, callback);
    Extension* extension = EnsureExtension();
    // The new watch point goes to the front, and it is linked to the rest before the head points
    // to it. If several match a name, RunWatchPoint therefore picks the newest.
    Collector::WriteBarrier(collector, watch, &watch->next, extension->watchPoints);
    Collector::WriteBarrier(collector, extension, &extension->watchPoints, watch);
    return true;
}

bool ScriptObject::Unwatch(const ScriptValue& name)
{
    if (!m_extension)
        return false;
    // Walks the pointers to the entries rather than the entries, so the head needs no special
    // case.
    for (WatchPoint** link = &m_extension->watchPoints; *link; link = &(*link)->next) {
        WatchPoint* watch = *link;
        if (!SameName(watch->name, name, watch->caseSensitive != 0))
            continue;
        WriteBarrierSlot(link, watch->next);
        // The unlinked entry is no longer reached by the destructor, so its counted references are
        // given back here.
        ReleaseCountedAtom(&watch->callback);
        watch->userData.Release();
        return true;
    }
    return false;
}

// ---- __proto__

ScriptObject* ScriptObject::ProtoObject() const
{
    // __proto__ may hold an object or a reference to a clip. With anything else, or a clip that
    // cannot be resolved, the chain ends.
    const ScriptValue& value = m_proto.value;
    if (value.IsObject())
        return value.GetObject();
    return value.IsClipRef() ? value.GetClipRef()->Get() : nullptr;
}

// Hides __proto__ by movie version. FindProperty uses ProtoObject instead, so inheritance works
// even where the link is hidden.
ScriptObject* ScriptObject::GetProto()
{
    return IsHidden(m_proto) ? nullptr : ProtoObject();
}

// Writes the link directly, without watch points, setters or access check, and replaces its
// attributes.
void ScriptObject::SetProto(ScriptObject* proto, int attributes)
{
    m_proto.value = ScriptValue::FromObject(proto);
    m_proto.attributes = uint16_t(attributes | kDontEnum | kNotOwnMember);
}

void ScriptObject::SetConstructorLink(ScriptObject* constructor)
{
    m_constructorLink.value = ScriptValue::FromObject(constructor);
    // Movies below version 6 do not see this link.
    m_constructorLink.attributes = kDontEnum | kFromSwf6;
}

// ---- Arrays

int ScriptObject::GetLength()
{
    CorePlayer* player = GetPlayer();
    // An ordinary read, so the length may be inherited or come from a getter, and the object need
    // not be an array. Without a length the answer is 0.
    const ScriptValue* length = FindMember(player->known.length);
    return length ? player->ToInteger(*length) : 0;
}

// Deletes the elements from this index on, going over what there is.
void ScriptObject::DropElementsFrom(int length)
{
    // The effort depends on the properties present, not on the length: cutting an array of length
    // 1000000 that holds two elements looks at just its table places.
    for (int i = 0; m_table && i < m_table->count; i++) {
        ScriptProperty& property = m_table->Entries()[i];
        if (property.name.IsUndefined())
            continue;
        const int index = ArrayIndex(property.name);
        if (index >= 0 && index >= length)
            RemoveProperty(&property);
    }
}

// Stores the length without watch points or access check. Without create, an object that has no
// length of its own is left as it is.
void ScriptObject::SetLength(int length, bool create)
{
    CorePlayer* player = GetPlayer();
    ScriptProperty* property = FindOwn(player->known.length);
    if (!property) {
        if (!create)
            return;
        property = DefineProperty(player->known.length, kDontEnum | kDontDelete);
    }
    if (property->HasAccessor())
        return;
    // Read before the store, since the comparison below needs the former length. Going from 5 to 2
    // drops the elements 2, 3 and 4.
    const int old = player->ToInteger(property->value);
    StoreValue(property, ScriptValue().InitInt(length, player));
    if (m_kind == kArray && length < old)
        DropElementsFrom(length);
}

// The return value tells a missing element from one that holds undefined; in both cases out is
// undefined. Elements of prototypes are found too.
bool ScriptObject::GetElement(int index, ScriptValue& out)
{
    CorePlayer* player = GetPlayer();
    const ScriptValue name = ScriptValue().InitStringOrName(player->names.InternIndex(index), true);
    const ScriptValue* value = FindMember(name);
    out = value ? *value : ScriptValue();
    return value != nullptr;
}

void ScriptObject::SetElement(int index, const ScriptValue& value)
{
    CorePlayer* player = GetPlayer();
    SetMember(ScriptValue().InitStringOrName(player->names.InternIndex(index), true), value);
}

void ScriptObject::PushElement(const ScriptValue& value)
{
    // A negative length counts as 0, and the upper bound keeps length + 1 from overflowing.
    const int length = std::clamp(GetLength(), 0, INT_MAX - 1);
    SetElement(length, value);
    // An array has already grown in StoreMember; other objects get their length from this call.
    SetLength(length + 1, true);
}

bool ScriptObject::PopElement(ScriptValue& out)
{
    out = ScriptValue();
    const int length = GetLength();
    if (length <= 0)
        return false;
    // Read before it is deleted. A gap at the end still counts as an element: out stays undefined
    // and the result is true.
    GetElement(length - 1, out);
    DeleteMember(ScriptValue().InitStringOrName(GetPlayer()->names.InternIndex(length - 1), true));
    if (m_kind == kArray)
        SetLength(length - 1, false);
    return true;
}

// Renames the elements by adding places to each index and returns the length from before. With -1,
// element 0 is dropped and 1 becomes 0; with 2, element 0 becomes 2 and the names 0 and 1 are
// created undefined.
int ScriptObject::ShiftElements(int places)
{
    CorePlayer* player = GetPlayer();
    const int length = GetLength();
    if (places == 0 || (player->actionFrame && !player->CanAccessObject(this, 0)))
        return length;

    // Elements change their names one after another, away from those still to move.
    struct Element {
        int index;
        uint32_t value;
    };
    int count = 0;
    // Nothing is added to this table during the first loop, so the number of places and the
    // property pointers hold.
    const int places_ = m_table ? m_table->count : 0;
    ScriptObject* moved = Create(player); // keeps the values while they have no name
    Element* elements = static_cast<Element*>(FixedNewArray(size_t(places_) + 1, sizeof(Element)));
    for (int i = 0; i < places_; i++) {
        ScriptProperty& property = m_table->Entries()[i];
        // Accessors and names that are not indexes stay where they are.
        const int index = property.name.IsUndefined() || property.HasAccessor() ? -1 : ArrayIndex(property.name);
        if (index < 0)
            continue;
        const int64_t target = int64_t(index) + places;
        if (target >= 0 && target < INT_MAX) {
            // The array below stores bare words that hold no reference, so this object keeps the
            // values alive once RemoveProperty has released them.
            moved->DefineProperty(property.name, 0)->value = property.value;
            elements[count++] = { int(target), property.value.Word() };
        }
        RemoveProperty(&property);
    }
    // The table is in order of creation, which need not be index order. Sorting makes the new
    // properties come into being, and so be enumerated, by rising index.
    std::sort(elements, elements + count, [](const Element& a, const Element& b) { return a.index < b.index; });
    // These come first so that the new front elements also precede the moved ones in that order. A
    // negative shift skips the loop.
    for (int i = 0; i < places; i++)
        DefineProperty(ScriptValue().InitStringOrName(player->names.InternIndex(i), true), 0);
    for (int i = 0; i < count; i++) {
        const ScriptValue name = ScriptValue().InitStringOrName(player->names.InternIndex(elements[i].index), true);
        StoreValue(DefineProperty(name, 0), ScriptValue::FromWord(elements[i].value));
    }
    FixedFree(elements);
    // Added in 64 bits and clamped: length 3 shifted by -5 becomes 0, and a sum beyond INT_MAX
    // stops there.
    if (m_kind == kArray)
        SetLength(int(std::clamp<int64_t>(int64_t(length) + places, 0, INT_MAX)), true);
    return length;
}

// ---- Native side

bool ScriptObject::BecomeNative(int kind, void* data, void (*destructor)(void* data))
{
    // Only a plain object without native data can take on a kind. On refusal the data is destroyed
    // here, so the caller hands over ownership in either case.
    if (m_kind != kPlain || GetNativeData() != 0) {
        if (data && destructor)
            destructor(data);
        return false;
    }
    SetKind(kind);
    SetNativeData(data);
    SetNativeDestructor(destructor);
    return true;
}

void ScriptObject::SetNativeKind(uint32_t word)
{
    m_kind = kSlvm2Value;
    EnsureExtension()->data = word;
}

void ScriptObject::SetNativeFunction(NativeRoutine routine)
{
    EnsureExtension()->routine = routine;
}

void ScriptObject::SetNativeData(uintptr_t data)
{
    // Returns early to avoid allocating an extension for nothing. Data marked as collected goes on
    // even if the value is equal, since the mark has to be cleared.
    if (GetNativeData() == data && !(m_extension && m_extension->dataIsCollected))
        return;
    // An address in the collector's memory belongs in SetNativeObject, which has the barrier and
    // the mark. Here it is only reported, and values up to 0xffff are not looked up.
    if (data > 0xffff && Collector::Of(reinterpret_cast<void*>(data)))
        PlayerTrace("Assert\n");
    Extension* extension = EnsureExtension();
    extension->data = data;
    extension->dataIsCollected = 0;
}

// The counterpart of SetNativeData for memory owned by the collector: the barrier announces the
// reference, and the mark keeps the destructor from being called on it.
void ScriptObject::SetNativeObject(void* collected)
{
    Extension* extension = EnsureExtension();
    WriteBarrierSlot(reinterpret_cast<void**>(&extension->data), collected);
    extension->dataIsCollected = 1;
}

void ScriptObject::SetNativeDestructor(void (*destructor)(void* data))
{
    // Clearing a destructor that was never set needs no extension.
    if (destructor || m_extension)
        EnsureExtension()->destructor = destructor;
}

// Gives the getters below something to refer to when there is no extension; it must outlive their
// callers' references.
static const ScriptValue s_undefined;

const ScriptValue& ScriptObject::GetRegisteredClassName() const
{
    return m_extension ? m_extension->registeredClassName : s_undefined;
}

void ScriptObject::SetRegisteredClassName(const ScriptValue& name)
{
    EnsureExtension()->registeredClassName = name;
}

const ScriptValue& ScriptObject::GetRecordedName() const
{
    return m_extension ? m_extension->recordedName : s_undefined;
}

void ScriptObject::SetRecordedName(const ScriptValue& name)
{
    EnsureExtension()->recordedName = name;
}

void ScriptObject::SetSerialIndex(int index)
{
    if (index != GetSerialIndex())
        EnsureExtension()->serialIndex = index;
}

void ScriptObject::SetPosition(int position)
{
    if (position == GetPosition())
        return;
    EnsureExtension()->position = position;
    // The number lives in the extension, so the property is marked by hand, as StoreValue would do
    // for an ordinary write.
    if (ScriptProperty* property = FindOwn(GetPlayer()->MakeName("position")))
        property->flags |= ScriptProperty::kSyncChanged;
}

// A list of objects that grows by one; the extension holds it.
static void AppendObject(
    Collector* collector, void* container, ScriptObject**& list, int32_t& count, ScriptObject* item)
{
    // The list has no spare room: each append copies it into a new array, which replaces the old
    // one only when complete.
    const size_t size = (size_t(count) + 1) * sizeof(ScriptObject*);
    auto** grown = static_cast<ScriptObject**>(collector->Alloc(size, kGCZeroFill | kGCPointers));
    for (int i = 0; i < count; i++)
        Collector::WriteBarrier(collector, grown, &grown[i], list[i]);
    Collector::WriteBarrier(collector, grown, &grown[count], item);
    Collector::WriteBarrier(collector, container, &list, grown);
    count++;
}

// The shared object holds its data, not the other way round: these references are
// not counted, and the owner takes itself off the list.
void ScriptObject::AddOwner(ScriptObject* sharedObject)
{
    Extension* extension = EnsureExtension();
    for (int i = 0; i < extension->ownerCount; i++) {
        if (extension->owners[i] == sharedObject)
            return;
    }
    AppendObject(Collector::Of(this), extension, extension->owners, extension->ownerCount, sharedObject);
}

void ScriptObject::RemoveOwner(ScriptObject* sharedObject)
{
    for (int i = 0; i < GetOwnerCount(); i++) {
        if (m_extension->owners[i] != sharedObject)
            continue;
        const int last = --m_extension->ownerCount;
        // The last owner fills the gap, so the order is not kept: removing A from A, B, C leaves
        // C, B.
        WriteBarrierSlot(&m_extension->owners[i], m_extension->owners[last]);
        // Cleared so that the unused end of the array no longer refers to an object.
        m_extension->owners[last] = nullptr;
        return;
    }
}

ScriptObject* ScriptObject::GetOwner(int index) const
{
    return index >= 0 && index < GetOwnerCount() ? m_extension->owners[index] : nullptr;
}

void ScriptObject::AddInterface(ScriptObject* constructor)
{
    Extension* extension = EnsureExtension();
    // Unlike owners, interfaces are counted; the destructor gives the count back.
    IncrementCount(constructor);
    AppendObject(Collector::Of(this), extension, extension->interfaces, extension->interfaceCount, constructor);
}

static ScriptObject* PrototypeOf(ScriptObject* constructor)
{
    // Looks at the constructor's own property only and takes its stored value, so a getter is not
    // run.
    const ScriptProperty* property = constructor->FindProperty(constructor->GetPlayer()->known.prototype, true);
    return property && property->value.IsObject() ? property->value.GetObject() : nullptr;
}

static bool ImplementsWithin(const ScriptObject* object, const ScriptObject* prototype, int depth);

// Searches the interfaces recorded on this very object and, through their prototypes, those that
// they name in turn. It does not climb __proto__.
bool ScriptObject::Implements(const ScriptObject* prototype) const
{
    return ImplementsWithin(this, prototype, 0);
}

const ScriptObject* const* ScriptObject::Interfaces(int& count) const
{
    count = m_extension ? m_extension->interfaceCount : 0;
    return count ? m_extension->interfaces : nullptr;
}

static bool ImplementsWithin(const ScriptObject* object, const ScriptObject* prototype, int depth)
{
    constexpr int kMaxDepth = 16; // interfaces may name each other in a ring
    int count;
    const ScriptObject* const* interfaces = object->Interfaces(count);
    for (int i = 0; i < count; i++) {
        const ScriptObject* candidate = PrototypeOf(const_cast<ScriptObject*>(interfaces[i]));
        if (!candidate)
            continue;
        if (candidate == prototype || (depth < kMaxDepth && ImplementsWithin(candidate, prototype, depth + 1)))
            return true;
    }
    return false;
}

// ---- Security

SecurityContext* ScriptObject::GetEffectiveSecurityContext() const
{
    // An override takes precedence over the context given at creation.
    SecurityContext* override = m_extension ? m_extension->overrideContext : nullptr;
    SecurityContext* context = override ? override : m_context;
    if (!context)
        PlayerTrace("Assert: %s\n", "SecurityContext is NULL");
    // A missing context is traced but still returned as null.
    return context;
}

void ScriptObject::SetSecurityContext(SecurityContext* context)
{
    WriteBarrierSlot(&m_context, context);
}

void ScriptObject::SetOverrideSecurityContext(SecurityContext* context)
{
    WriteBarrierSlot(&EnsureExtension()->overrideContext, context);
}

// ---- Functions

SuperObject* SuperObject::Create(CorePlayer* player, const ScriptValue& thisValue, ScriptObject* home)
{
    SuperObject* object = new (player->collector, kGCScannedObject) SuperObject(player);
    object->realThis = thisValue;
    object->home = home;
    // Lookups start one step above home: for a method kept on the prototype of B, which inherits
    // from that of A, they begin at A. The original this stays in realThis.
    object->SetProto(home->ProtoObject(), 0);
    return object;
}

ScriptFunction* ScriptFunction::Create(CorePlayer* player, int parameterCount)
{
    Parameter* parameters = nullptr;
    if (parameterCount > 0) {
        const size_t size = size_t(parameterCount) * sizeof(Parameter);
        // The parameters are zero-filled, to be set by the caller; with a count of 0 there is no
        // array.
        parameters = static_cast<Parameter*>(player->collector->Alloc(size, kGCZeroFill | kGCPointers));
    }
    ScriptFunction* function = new (player->collector, kGCScannedObject) ScriptFunction(player);
    if (function) {
        WriteBarrierSlot(&function->parameters, parameters);
        function->parameterCount = parameterCount;
    }
    return function;
}

// The flag is taken from the player at creation and so depends on whether the globals are being
// set up at that moment.
ScriptFunction::ScriptFunction(CorePlayer* player)
    : ScriptObject(player)
    , runsInCallersContext(player->settingUpGlobals)
{
}

ScriptFunction::~ScriptFunction()
{
    if (code)
        code->Release();
    if (movie)
        movie->Release();
}

void ScriptFunction::SetCode(SParserBuffer* buffer, int startPosition, int byteLength)
{
    // The new buffer is retained before the old one is released, so that passing the present
    // buffer again cannot free it in between.
    if (buffer)
        buffer->AddRef();
    if (code)
        code->Release();
    code = buffer;
    start = startPosition;
    length = byteLength;
}

// ---- References to clips

ScriptObjectRef* ScriptObject::GetBoundTargetRef()
{
    // Created on first request and then shared, so repeated calls give the same reference.
    if (!m_ref)
        WriteBarrierSlot(&m_ref, ScriptObjectRef::Create(this));
    return m_ref;
}

ScriptObjectRef* ScriptObjectRef::Create(ScriptObject* object)
{
    // A weak handle, so the reference does not keep the object alive.
    WeakHandle* handle = Collector::GetWeakHandle(object);
    Collector* collector = Collector::Of(object);
    auto* ref = static_cast<ScriptObjectRef*>(collector->Alloc(sizeof(ScriptObjectRef), kGCZeroFill | kGCPointers));
    Collector::WriteBarrier(collector, ref, &ref->m_object, handle);
    return ref;
}

// Turns the reference into one by path: the text is copied and the handle dropped, so later calls
// to Get search for the clip each time. The path must not be null.
void ScriptObjectRef::RememberPath(const char* path)
{
    Collector* collector = Collector::Of(this);
    const size_t size = strlen(path) + 1;
    char* copy = static_cast<char*>(collector->Alloc(size, 0));
    memcpy(copy, path, size);
    Collector::WriteBarrier(collector, this, &m_path, copy);
    m_object = nullptr;
}

ScriptObject* ScriptObjectRef::Get(ScriptValue* out, bool checkAccess)
{
    auto* object = static_cast<ScriptObject*>(WeakHandle::Get(m_object));
    // The path is the fallback when the object is gone. What it finds is not stored, so a clip
    // that later takes the same path is found as well. checkAccess matters only for this search.
    if (!object && m_path) {
        CorePlayer* player = CorePlayer::Of(this);
        ScriptThread* clip = player->FindTarget(
            player->RootMovie(), m_path, checkAccess ? CorePlayer::kCheckTarget : CorePlayer::kUncheckedTarget);
        object = clip ? clip->GetScriptObject() : nullptr;
    }
    if (out)
        out->InitObject(object);
    return object;
}

ScriptThread* ScriptObjectRef::GetClip()
{
    ScriptObject* object = Get(nullptr, false);
    return object ? object->GetClip() : nullptr;
}

// ---- Iteration

void ScriptPropertyIterator::Init(ScriptObject* object)
{
    m_object = object;
    m_lastSerial = 0;
    m_index = 0;
}

// Returns the table's properties in order of creation, including those added during the walk. The
// two links are not among them, and hidden or unenumerable ones are not filtered out, so callers
// must check the attributes.
ScriptProperty* ScriptPropertyIterator::Next()
{
    // Fetched anew on each call, since the table may have been replaced in between.
    ScriptObject::PropertyTable* table = m_object ? m_object->m_table : nullptr;
    if (!table)
        return nullptr;
    ScriptProperty* entries = table->Entries();
    // The table may have closed its gaps since; serial numbers still rise.
    m_index = std::min(m_index, int(table->count));
    // Suppose 1 to 5 exist, 3 was visited last and m_index is 3. If 1 and 2 are deleted and a
    // rebuild adds 6, the places hold 3, 4, 5, 6; stepping back to index 1 makes 4 the next one.
    while (m_index > 0 && entries[m_index - 1].serial > m_lastSerial)
        m_index--;
    for (; m_index < table->count; m_index++) {
        ScriptProperty& property = entries[m_index];
        // Deleted places keep their serial number but have no name, so they are skipped without
        // disturbing the order.
        if (property.serial <= m_lastSerial || property.name.IsUndefined())
            continue;
        m_lastSerial = property.serial;
        return &entries[m_index++];
    }
    return nullptr;
}
