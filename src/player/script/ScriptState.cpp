// What surrounds the running of SL1 and SL2 code: queues, time limits, and the work
// that is due when the outermost code has ended.

#include "config/CoreGlobals.h"
#include "host/runtime/PlayerTrace.h"
#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "player/movie/ScriptPlayer.h"

#include "display/SObject.h"

#include <cstring>
#include <utility>

// A block of the movie's own bytes. When a timeline has queued very many while code
// runs, further ones wait for the next frame: two frames that send each other back and
// forth would never end otherwise.
void CorePlayer::QueueActions(const uint8_t* code, int length, ScriptThread* clip, int start)
{
    constexpr int kMaxBlocks = 256;
    if (length <= 0)
        return;
    ScriptPlayer* movie = clip->rootMovie;
    ActionEntry* entry = ActionEntry::Create(this);
    entry->SetCode(movie->buffer, start, start + length);
    entry->clip = clip;
    entry->context = movie->context;
    if (clip->drainStamp != m_drainStamp) {
        clip->drainStamp = m_drainStamp;
        clip->queuedBlocks = 0;
    }
    const bool isFlood = drainDepth > 0 && ++clip->queuedBlocks > kMaxBlocks;
    (isFlood ? nextFrameList : frameList)->PushAction(entry);
}

void CorePlayer::FinishActions()
{
    m_drainStamp++;
    m_bindings.SyncChanged();
    slvmOne->PrintJobComplete(true);
    if (frameList->IsEmpty()) // else their unload handlers may still wait
        DropLeavingNodes();
    FlushDeferredDeletes();
}

// The class that a clip's export name is registered for takes the clip's object over.
void CorePlayer::ConstructClip(ScriptThread* clip)
{
    if (!clip || !clip->node)
        return;
    ScriptObject* object = clip->GetScriptObject();
    const ScriptValue initial = clip->initObject;
    clip->initObject = ScriptValue();
    if (!object)
        return;
    const char* exportName = clip->character ? clip->character->exportName : nullptr;
    ScriptObject* constructor = FindRegisteredClass(exportName, clip->rootMovie->context);
    const ScriptValue* prototype = constructor ? constructor->FindMember(known.prototype) : nullptr;
    if (prototype && prototype->IsObject())
        object->SetProto(prototype->GetObject(), 0);
    if (initial.IsObject()) {
        ScriptPropertyIterator members(initial.GetObject());
        while (ScriptProperty* member = members.Next()) {
            const ScriptValue name = member->name;
            if (const ScriptValue* value = initial.GetObject()->FindMember(name))
                SetMember(object, name, ScriptValue(*value));
        }
    }
    if (!constructor)
        return;
    object->SetConstructorLink(constructor);
    CallRequest request;
    request.function = ScriptValue::FromObject(constructor);
    request.construct = true;
    request.object = object;
    request.target = clip;
    CallFunction(request, nullptr, 0, nullptr);
}

// ---- Scripts that don't end

void CorePlayer::CheckScriptStuck()
{
    if (suppressScriptTimeout || scriptsAborted)
        return;
    const int timeout = GetScriptStuckTimeout();
    if (Now() - drainStartTime <= timeout)
        return;
    if (AskAbortSlowScript()) {
        PlayerTrace("actionOverflow %.2fs\n", timeout / 1000.0);
        AbortScripts();
    } else {
        drainStartTime = Now();
    }
}

int CorePlayer::GetScriptStuckTimeout()
{
    constexpr int kDefault = 15000;
    if (!m_scriptTimeout)
        SetScriptStuckTimeout(kDefault);
    const int administrators = globals->config.scriptStuckTimeout;
    if (m_scriptTimeout < 1000 || (m_scriptTimeout > 60000 && m_scriptTimeout != administrators))
        PlayerTrace("Assert\n");
    return m_scriptTimeout;
}

void CorePlayer::SetScriptStuckTimeout(int ms)
{
    const int administrators = globals->config.scriptStuckTimeout;
    m_scriptTimeout = administrators > 0 ? administrators : ms;
}

// ---- Text fields that show variables

void CorePlayer::BindVariable(const char* path, EditTextHooks* field)
{
    m_bindings.Bind(path, field);
}

void CorePlayer::UnbindVariable(const char* path, EditTextHooks* field)
{
    m_bindings.Unbind(path, field);
}

void CorePlayer::SyncVariableBinding(const char* path)
{
    m_bindings.NoteChange(path, swf7Rules);
}

void CorePlayer::SyncVariableOf(ScriptThread* clip, const ScriptValue& name)
{
    if (m_bindings.IsEmpty())
        return;
    CharString path;
    GetTargetPath(path, clip, '.');
    char* text = name.CopyStringUtf8();
    path.AppendFormat(".%s", text);
    FixedFree(text);
    SyncVariableBinding(path.Text());
}

bool CorePlayer::ResolveVariablePath(ScriptThread* movie, const char* name, CharString& path)
{
    const char* cut = strrchr(name, ':');
    if (!cut)
        cut = strrchr(name, '.');
    CharString owner;
    if (cut)
        owner.Assign(name, int(cut - name));
    ScriptThread* clip = FindTarget(movie, owner.Text(), kUncheckedTarget);
    if (!clip)
        return false;
    GetTargetPath(path, clip, '.');
    path.AppendFormat(".%s", cut ? cut + 1 : name);
    return true;
}

bool CorePlayer::GetVariableText(const char* path, CharString& out)
{
    ScriptValue value;
    if (!RootMovie() || !GetVariable(RootMovie(), MakeName(path), value))
        return false;
    ToStringInto(value, out);
    return true;
}

void CorePlayer::SetVariableText(const char* path, const char* value)
{
    if (RootMovie())
        SetVariable(RootMovie(), MakeName(path), MakeString(value));
}
