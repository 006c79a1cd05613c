#include "capture/DeviceInstance.h"
#include "capture/DeviceEventHooks.h"
#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/StreamRegistry.h"
#include "player/script/ScriptCalls.h"
#include "player/script/ScriptClasses.h"
#include "player/script/ScriptObject.h"

DeviceInstance::DeviceInstance(CorePlayer& player, int kind, const char* className, bool isDefault)
    : CollectorRoot(player.collector)
    , player(player)
    , isDefault(isDefault)
{
    m_object = ScriptObject::Create(&player);
    player.classes.SetObjectClassByName(m_object, className);
    m_object->BecomeNative(kind, this, nullptr);
}

DeviceInstance::~DeviceInstance()
{
    player.streams.Remove(this);
    m_object->SetNativeData(nullptr);
}

DeviceInstance* DeviceInstance::Of(const ScriptObject* object)
{
    const bool isDevice
        = object && (object->GetKind() == ScriptObject::kCamera || object->GetKind() == ScriptObject::kMicrophone);
    return isDevice ? object->NativeDataAs<DeviceInstance>() : nullptr;
}

bool DeviceInstance::IsOpenTo(const SecurityContext* code) const
{
    return SecurityContext::CanAccess(code, m_object->GetEffectiveSecurityContext(), false);
}

void DeviceInstance::SetListener(VMObject* object, DeviceEventHooks* events, ScriptThread* movie)
{
    player.streams.Remove(this);
    player.streams.Add(this, movie);
    m_listener = object;
    m_events = events;
}

void DeviceInstance::Close()
{
    player.streams.Remove(this);
    m_listener = nullptr;
}

bool DeviceInstance::DispatchStatus(const char* code, const char* level)
{
    if (m_listener)
        m_events->DispatchStatus(m_listener, code, level);
    return m_listener != nullptr;
}

void DeviceInstance::TellActivity(bool isActive)
{
    if (m_listener) {
        m_events->DispatchActivity(m_listener, isActive);
        return;
    }
    ScriptValue argument;
    argument.SetBoolean(isActive);
    player.calls.CallMethodByName(m_object, "onActivity", &argument, 1);
}
