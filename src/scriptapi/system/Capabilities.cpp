#include "scriptapi/system/Capabilities.h"

#include "player/CorePlayer.h"
#include "player/script/Capabilities.h"
#include "player/script/ScriptObject.h"
#include "player/script/ScriptValue.h"
#include "player/script/ScriptValues.h"
#include "vm/String.h"

Atom CapabilitiesClass::read(String* name)
{
    NativeCallRecord call = {};
    call.player = player();
    ScriptObject* const facts = ScriptObject::Create(player());
    call.thisValue = ScriptValue::FromObject(facts);
    CapabilitiesDispatchProc(&call);
    const ScriptValue* const fact = facts->FindMemberByName(Utf8StringCopy(name).c_str());
    if (!fact)
        return kUndefinedAtom;
    if (fact->IsBoolean())
        return Atom::OfBool(player()->values.ToBoolean(*fact));
    if (!fact->IsString())
        return core()->doubleToAtom(player()->values.ToNumber(*fact));
    CharString text;
    player()->values.ToStringInto(*fact, text);
    return Atom::Of(core()->internStringUTF8(text.Text(), text.Length()));
}

String* CapabilitiesClass::get_touchscreenType()
{
    const int kind = player()->GetDigitizerKind();
    return core()->internStringLatin1(kind == 1 ? "finger" : kind == 2 ? "stylus" : "none");
}
