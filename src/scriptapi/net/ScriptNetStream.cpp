#include "scriptapi/net/ScriptNetStream.h"

#include "player/CorePlayer.h"
#include "player/script/ScriptObject.h"
#include "scriptapi/net/NetStream.h"

ScriptNetStream::ScriptNetStream(NetConnectionCore* connection, ScriptObject* peer, NetStreamObject* target)
    : NetStream(connection, peer)
{
    m_target = target;
}

ScriptNetStream* ScriptNetStream::Create(NetConnectionCore* connection, ScriptObject* peer, NetStreamObject* target)
{
    return Make<ScriptNetStream>(connection, peer, target);
}

bool ScriptNetStream::DispatchStatus(const ScriptValue& info)
{
    m_target->dispatchNetStatus(info);
    return true;
}

bool ScriptNetStream::DispatchData(const char* name, const ScriptValue* arguments, int count, ScriptValue* result)
{
    return m_target->invokeClientMethod(name, arguments, count, result);
}

void ScriptNetStream::DispatchMediaData(double seconds, const char* name, const ScriptValue* arguments, int count)
{
    m_target->dispatchMediaData(seconds, name, arguments, count);
}

void ScriptNetStream::DispatchComplete()
{
    ScriptObject* const info = m_player->NewObject();
    info->SetStringMemberByName("code", "NetStream.Play.Complete");
    info->SetStringMemberByName("level", "status");
    const ScriptValue value = ScriptValue::FromObject(info);
    DispatchData("onPlayStatus", &value, 1, nullptr);
    DispatchMediaData(Time(), "onPlayStatus", &value, 1);
}
