#include "scriptapi/net/ScriptNetGroupCore.h"

#include "player/CorePlayer.h"
#include "player/script/ScriptObject.h"
#include "rtmp/NetConnectionCore.h"
#include "scriptapi/net/NetGroup.h"

ScriptNetGroupCore::ScriptNetGroupCore(
    NetConnectionCore* connection, ScriptObject* peer, const std::string& specifier, NetGroupObject* target)
    : NetGroupCore(connection, peer, specifier)
{
    m_target = target;
}

ScriptNetGroupCore* ScriptNetGroupCore::Create(
    NetConnectionCore* connection, ScriptObject* peer, const std::string& specifier, NetGroupObject* target)
{
    if (!peer->BecomeNative(ScriptObject::kNetGroup, nullptr, nullptr))
        return nullptr;
    constexpr uint32_t kFlags = kGCZeroFill | kGCPointers | kGCFinalize;
    auto* const core
        = new (connection->Player()->collector, kFlags) ScriptNetGroupCore(connection, peer, specifier, target);
    core->Join();
    return core;
}

ScriptThread* ScriptNetGroupCore::Movie() const
{
    return m_target->ownerMovie();
}

void ScriptNetGroupCore::RaiseStatus(const ScriptValue& info)
{
    m_target->dispatchNetStatus(info);
}
