#include "scriptapi/net/NetMonitor.h"

#include "media/stream/NetStreams.h"
#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/script/ScriptObject.h"
#include "rtmp/NetConnectionCore.h"
#include "scriptapi/net/NetStream.h"
#include "scriptapi/net/ScriptNetStream.h"
#include "vmlib/ArrayObject.h"

static struct OldStreams final : StreamMonitorHooks {
    void OnStreamMade(CorePlayer& player) override
    {
        NetMonitorObject::TellOf(player, player.CurrentContext(), nullptr);
    }
} s_oldStreams;

void NetMonitorObject::watch()
{
    NetStreams* const streams = NetStreams::Of(*player());
    if (!streams)
        return;
    streams->monitorHooks = &s_oldStreams;
    streams->monitors.Add(player()->collector, Collector::GetWeakHandle(this));
}

VMObject* NetMonitorObject::findStreams()
{
    const SecurityContext* const caller = toplevel()->getCurrentSecurityContext();
    auto* const found = static_cast<ArrayObject*>(toplevel()->newArray(nullptr, 0));
    uint32_t count = 0;
    if (NetStreams* const streams = NetStreams::Of(*player())) {
        streams->ForEach([&](NetStream* stream) {
            const NetConnectionCore* const connection = stream->Connection();
            const auto* const scripted = dynamic_cast<ScriptNetStream*>(stream);
            if (connection
                && SecurityContext::CanAccess(caller, connection->GetScriptObject()->GetEffectiveSecurityContext()))
                found->setPropertyByIndex(count++, scripted ? Atom::Of(scripted->target()) : kNullAtom);
        });
    }
    return found;
}

// Listeners may make more monitors.
void NetMonitorObject::TellOf(CorePlayer& player, const SecurityContext* maker, NetStreamObject* stream)
{
    NetStreams* const streams = NetStreams::Of(player);
    for (int i = 0, count = streams ? streams->monitors.Count() : 0; i < count; i++) {
        auto* const monitor = static_cast<NetMonitorObject*>(WeakHandle::Get(streams->monitors.At(i)));
        if (monitor && SecurityContext::CanAccess(monitor->getCreatorSecurityContext(), maker))
            monitor->dispatch<"NetMonitorEvent">(
                monitor->host()->name("netStreamCreate"), static_cast<VMObject*>(stream));
    }
}
