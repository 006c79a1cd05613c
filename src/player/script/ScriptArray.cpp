// What makes an object an array: a length that follows its indexes.

#include "player/CorePlayer.h"
#include "player/script/PropertyTable.h"

#include <algorithm>
#include <climits>

int ArrayIndex(const ScriptValue& name)
{
    int length;
    const char16_t* units = name.GetString()->GetBuffer(&length);
    if (length == 0 || length > 10 || (units[0] == '0' && length > 1))
        return -1;
    int64_t number = 0;
    for (int i = 0; i < length; i++) {
        if (units[i] < '0' || units[i] > '9')
            return -1;
        number = number * 10 + (units[i] - '0');
    }
    return number < INT_MAX ? int(number) : -1;
}

int ScriptObject::GetLength()
{
    CorePlayer* player = GetPlayer();
    const ScriptValue* length = FindMember(player->known.length);
    return length ? player->ToInteger(*length) : 0;
}

// Deletes the elements from this index on, going over what there is.
void ScriptObject::DropElementsFrom(int length)
{
    for (int i = 0; m_table && i < m_table->count; i++) {
        ScriptProperty& property = m_table->Entries()[i];
        if (property.name.IsUndefined())
            continue;
        const int index = ArrayIndex(property.name);
        if (index >= 0 && index >= length)
            RemoveProperty(&property);
    }
}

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
    const int old = player->ToInteger(property->value);
    StoreValue(property, ScriptValue().InitInt(length, player));
    if (m_kind == kArray && length < old)
        DropElementsFrom(length);
}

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
    const int length = std::clamp(GetLength(), 0, INT_MAX - 1);
    SetElement(length, value);
    SetLength(length + 1, true);
}

bool ScriptObject::PopElement(ScriptValue& out)
{
    out = ScriptValue();
    const int length = GetLength();
    if (length <= 0)
        return false;
    GetElement(length - 1, out);
    DeleteMember(ScriptValue().InitStringOrName(GetPlayer()->names.InternIndex(length - 1), true));
    if (m_kind == kArray)
        SetLength(length - 1, false);
    return true;
}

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
    const int places_ = m_table ? m_table->count : 0;
    ScriptObject* moved = Create(player); // keeps the values while they have no name
    Element* elements = static_cast<Element*>(FixedNewArray(size_t(places_) + 1, sizeof(Element)));
    for (int i = 0; i < places_; i++) {
        ScriptProperty& property = m_table->Entries()[i];
        const int index = property.name.IsUndefined() || property.HasAccessor() ? -1 : ArrayIndex(property.name);
        if (index < 0)
            continue;
        const int64_t target = int64_t(index) + places;
        if (target >= 0 && target < INT_MAX) {
            moved->DefineProperty(property.name, 0)->value = property.value;
            elements[count++] = { int(target), property.value.Word() };
        }
        RemoveProperty(&property);
    }
    std::sort(elements, elements + count, [](const Element& a, const Element& b) { return a.index < b.index; });
    for (int i = 0; i < places; i++)
        DefineProperty(ScriptValue().InitStringOrName(player->names.InternIndex(i), true), 0);
    for (int i = 0; i < count; i++) {
        const ScriptValue name = ScriptValue().InitStringOrName(player->names.InternIndex(elements[i].index), true);
        StoreValue(DefineProperty(name, 0), ScriptValue::FromWord(elements[i].value));
    }
    FixedFree(elements);
    if (m_kind == kArray)
        SetLength(int(std::clamp<int64_t>(int64_t(length) + places, 0, INT_MAX)), true);
    return length;
}
