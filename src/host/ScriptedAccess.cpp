#include "host/ScriptedAccess.h"

#include "display/SObject.h"
#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/movie/ScriptThread.h"
#include "scriptapi/display/InteractiveObject.h"
#include "scriptapi/geom/Rectangle.h"
#include "slvm1/ScriptValue.h"
#include "vm/FunctionObject.h"
#include "vm/String.h"
#include "vmglue/ScriptVmHost.h"
#include "vmlib/ArrayObject.h"

#include <algorithm>

namespace {

Atom GetProperty(ScriptVmHost& host, VMObject* object, const char* name)
{
    Atom value = kNullAtom;
    host.RunScript([&] { value = object->toplevel()->getPublicProperty(object, host.newStringLatin1(name)); });
    return value;
}

std::string ToText(ScriptVmHost& host, Atom value)
{
    std::string text;
    host.RunScript([&] {
        if (String* const string = host.toStringOrNull(value))
            text = Utf8StringCopy(string).view();
    });
    return text;
}

} // namespace

AccessProperties::AccessProperties(SObject& node)
{
    CorePlayer& player = *node.GetPlayer();
    auto* const host = static_cast<ScriptVmHost*>(player.vmHost);
    if (auto* const object = dynamic_cast<DisplayObject*>(node.GetScriptObject())) {
        VMObject* const properties = object->get_accessibilityProperties();
        if (!properties || !host->canRunScript())
            return;
        name = ToText(*host, GetProperty(*host, properties, "name"));
        description = ToText(*host, GetProperty(*host, properties, "description"));
        shortcut = ToText(*host, GetProperty(*host, properties, "shortcut"));
        isSilent = GetProperty(*host, properties, "silent").toBoolean();
        isSimple = GetProperty(*host, properties, "forceSimple").toBoolean();
        noAutoLabeling = GetProperty(*host, properties, "noAutoLabeling").toBoolean();
        return;
    }
    const ScriptValue own = node.GetScriptProperty("_accProps");
    if (!own.IsObject())
        return;
    ScriptObject* const properties = own.GetObject();
    const EnterSecurityContext context(properties);
    const auto read = [&](const char* member, ScriptValue& value) {
        return player.GetMemberByName(properties, member, value) && !value.IsUndefined();
    };
    ScriptValue value;
    for (const auto& [member, text] :
        { std::pair("name", &name), std::pair("description", &description), std::pair("shortcut", &shortcut) }) {
        CharString read1;
        if (read(member, value))
            player.ToStringInto(value, read1);
        *text = read1.Text();
    }
    isSilent = read("silent", value) && player.ToBoolean(value);
    isSimple = read("forceSimple", value) && player.ToBoolean(value);
    noAutoLabeling = read("noAutoLabeling", value) && player.ToBoolean(value);
}

AccessImplementation::AccessImplementation(SObject& node)
{
    auto* const object = dynamic_cast<InteractiveObject*>(node.GetScriptObject());
    auto* const host = static_cast<ScriptVmHost*>(node.GetPlayer()->vmHost);
    if (!object || !host || !host->canRunScript())
        return;
    m_host = host;
    m_object = object->get_accessibilityImplementation();
}

bool AccessImplementation::IsStub() const
{
    return GetProperty(*m_host, m_object, "stub").toBoolean();
}

Atom AccessImplementation::Ask(const char* method, const uint32_t* child) const
{
    Atom answer = kNullAtom;
    const bool isDone = m_host->RunScript([&] {
        const Atom function = m_object->toplevel()->getPublicProperty(m_object, m_host->newStringLatin1(method));
        FunctionObject* const callable = function.isObject() ? function.object()->asFunctionObject() : nullptr;
        const Atom argument = child ? m_host->uintToAtom(*child) : kNullAtom;
        if (callable)
            answer = callable->call(Atom::Of(m_object), &argument, child ? 1 : 0);
    });
    return isDone ? answer : kNullAtom;
}

std::string AccessImplementation::Text(const char* method, uint32_t child) const
{
    return ToText(*m_host, Ask(method, &child));
}

int AccessImplementation::Number(const char* method, uint32_t child) const
{
    const Atom answer = Ask(method, &child);
    return answer.isNumber() ? answer.toInt32() : 0;
}

bool AccessImplementation::Place(uint32_t child, int (&rect)[4]) const
{
    const Atom answer = Ask("accLocation", &child);
    auto* const place = answer.isObject() ? dynamic_cast<RectangleObject*>(answer.object()) : nullptr;
    if (!place)
        return false;
    const double values[] = { place->slots.x, place->slots.y, place->slots.width, place->slots.height };
    std::ranges::transform(values, rect, [](double value) { return TruncateToInt(value); });
    return rect[2] > 0 && rect[3] > 0;
}

std::vector<uint32_t> AccessImplementation::Children() const
{
    constexpr uint32_t kMost = 65536; // the length is what a script says
    constexpr uint32_t kLastId = 999999;
    std::vector<uint32_t> ids;
    const Atom answer = Ask("getChildIDArray", nullptr);
    ArrayObject* const array = answer.isObject() ? answer.object()->asArrayObject() : nullptr;
    for (uint32_t i = 0; array && i < std::min(array->getLength(), kMost); i++) {
        const Atom id = array->getPropertyByIndex(i);
        const int32_t number = id.isNumber() ? id.toInt32() : 0;
        if (number > 0 && uint32_t(number) <= kLastId)
            ids.push_back(uint32_t(number));
    }
    return ids;
}

bool AccessImplementation::Call(const char* method, uint32_t child) const
{
    Ask(method, &child);
    return true;
}
