// Global objects and classes of SL1 and SL2 scripts.

#include "host/runtime/PlayerTrace.h"
#include "memory/Numbers.h"
#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/movie/ScriptPlayer.h"
#include "swf/SParser.h"

CorePlayer* CorePlayer::Of(const void* collected)
{
    const Collector* collector = Collector::Of(collected);
    return collector ? collector->player : nullptr;
}

bool CorePlayer::CanAccessObject(const ScriptObject* object, int mode)
{
    const SecurityContext* current = CurrentContext();
    const SecurityContext* context = object->GetSecurityContext();
    if (!current || !context || current == context || current->domain == context->domain)
        return true;
    return SecurityContext::CanAccess(current, object->GetEffectiveSecurityContext(), securityWarnings != 0);
}

bool CorePlayer::IsModernContext() const
{
    return !actionFrame || actionFrame->swfVersion >= 6;
}

// ---- _global

// The code of the movie that builds the classes: its one block of actions.
static ActionEntry* SetupCode(CorePlayer& player)
{
    int length = 0;
    const uint8_t* data = player.slvmOne->GlobalSetupMovie(length);
    constexpr int kHeader = 8;
    if (!data || length <= kHeader)
        return nullptr;
    SParserBuffer* buffer = new SParserBuffer(data, length);
    SParser reader(buffer, kHeader, -1);
    IntRect frameSize;
    reader.GetRect(frameSize);
    reader.Skip(4); // frame rate and count
    ActionEntry* entry = nullptr;
    for (int code = reader.GetTag(length); code > 0; code = reader.GetTag(length)) {
        if (code == kTagDoAction) {
            entry = ActionEntry::Create(&player);
            entry->SetCode(buffer, reader.Position(), reader.End());
            break;
        }
        reader.SetPosition(reader.End());
    }
    buffer->Release();
    return entry;
}

void CorePlayer::InitGlobalObject(SecurityDomain* domain)
{
    PlayerTrace("Begin InitGlobalObject for %s\n", domain->origin.text.Text());
    ScriptObject* global = ScriptObject::Create(this);
    domain->globalObject = global;
    slvmOne->DefineGlobals(global);
    global->SetMemberByName("NaN", MakeNumberValue(GetNaN()));
    global->SetMemberByName("Infinity", MakeNumberValue(GetInfinity()));

    ActionEntry* entry = SetupCode(*this);
    if (!entry)
        return;
    // A movie of its own, on no level that content can reach.
    ScriptPlayer* movie = ScriptPlayer::Create(this);
    movie->level = 15999;
    movie->swfVersion = 8;
    movie->context = CurrentContext();
    entry->clip = movie;
    entry->context = CurrentContext();
    ActionList* list = ActionList::Create(this);
    list->PushAction(entry);

    const bool started = rootMovieStarted;
    const bool wasSettingUp = settingUpGlobals;
    rootMovieStarted = true;
    settingUpGlobals = true;
    ActionFrame* frame = ActionFrame::Push(this, list, ActionFrame::kTopLevel, 0);
    frame->isSetupContext = true;
    DoActions(true);
    settingUpGlobals = wasSettingUp;
    rootMovieStarted = started;
}

ScriptObject* CorePlayer::GetGlobalObject(bool create)
{
    SecurityContext* context = CurrentContext();
    if (!context)
        context = GetRootSecurityContext();
    if (!context)
        context = securityContexts->GetPrivilegedContext();
    SecurityDomain* domain = context->domain;
    if (!domain->globalObject && create) {
        const EnterSecurityContext scope(this, context);
        InitGlobalObject(domain);
    }
    return domain->globalObject;
}

// ---- Classes

ScriptObject* CorePlayer::NewObject()
{
    ScriptObject* object = ScriptObject::Create(this);
    SetObjectClass(object, known.object);
    return object;
}

ScriptObject* CorePlayer::NewArray()
{
    ScriptObject* object = ScriptObject::Create(this);
    SetObjectClass(object, known.array);
    object->SetKind(ScriptObject::kArray);
    object->SetLength(0, true);
    return object;
}

void CorePlayer::SetObjectClass(ScriptObject* object, const ScriptValue& className, bool isFunction)
{
    ScriptObject* global = GetGlobalObject();
    const ScriptValue* found = global && className.IsName() ? global->FindMember(className) : nullptr;
    ScriptObject* constructor = found && found->IsObject() ? found->GetObject() : nullptr;
    if (!constructor)
        return;
    const ScriptValue* prototype = constructor->FindMember(known.prototype);
    object->SetProto(
        prototype && prototype->IsObject() ? prototype->GetObject() : nullptr, isFunction ? int(kFromSwf6) : 0);
    object->SetConstructorLink(constructor);
}

void CorePlayer::SetObjectClassByName(ScriptObject* object, const char* className, bool isFunction)
{
    SetObjectClass(object, MakeName(className), isFunction);
}

bool CorePlayer::RegisterClass(const char* name, ScriptObject* constructor)
{
    const SecurityContext* context = CurrentContext() ? CurrentContext() : GetRootSecurityContext();
    if (!context || !name || !*name)
        return false;
    SecurityDomain* domain = context->domain;
    if (!domain->registeredClasses)
        domain->registeredClasses = ScriptObject::Create(this);
    const ScriptValue key = MakeName(name);
    if (!constructor)
        return domain->registeredClasses->DeleteMember(key);
    if (!constructor->IsFunction())
        return false;
    domain->registeredClasses->DefineProperty(key, 0)->value = ScriptValue::FromObject(constructor);
    constructor->SetRegisteredClassName(key);
    return true;
}

ScriptObject* CorePlayer::FindRegisteredClass(const char* name, SecurityContext* context)
{
    if (!context || !name || !context->domain->registeredClasses)
        return nullptr;
    const ScriptProperty* property = context->domain->registeredClasses->FindProperty(MakeName(name), true);
    return property ? property->value.GetObject() : nullptr;
}

bool CorePlayer::InstanceOf(const ScriptValue& value, const ScriptValue& constructor)
{
    ScriptObject* object = value.IsObject() || value.IsClipRef() ? ToObject(value) : nullptr;
    ScriptObject* function = constructor.IsObject() ? constructor.GetObject() : nullptr;
    const ScriptValue* member = object && function ? function->FindMember(known.prototype) : nullptr;
    if (!member || !member->IsObject())
        return false;
    const ScriptObject* prototype = member->GetObject();
    for (int depth = 0; depth < ScriptObject::kMaxProtoDepth && object; depth++) {
        object = object->ProtoObject();
        if (object == prototype || (object && object->Implements(prototype)))
            return true;
    }
    return false;
}
