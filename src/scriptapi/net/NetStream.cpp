#include "scriptapi/net/NetStream.h"

#include "media/stream/NetStream.h"
#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/script/ScriptObject.h"
#include "scriptapi/media/SoundTransform.h"
#include "scriptapi/net/NetConnection.h"
#include "scriptapi/net/ScriptNetConnectionCore.h"
#include "scriptapi/net/ScriptNetStream.h"
#include "vm/String.h"

#include <algorithm>

static constexpr int kPeerClass = 2101;
static constexpr uint32_t kSetStreamId = 201; // of the peer
static constexpr uint32_t kCall = 202;

bool NetStreamObject::gcTrace(Collector* collector, uint32_t cursor)
{
    collector->TraceObject(m_client);
    return PeerDispatcherObject::gcTrace(collector, cursor);
}

NetStream* NetStreamObject::stream() const
{
    return NetStream::Of(oldPeer());
}

NetStream& NetStreamObject::requireStream()
{
    NetStream* const found = stream();
    if (!found)
        toplevel()->throwError(2154);
    return *found;
}

bool NetStreamObject::invokeClientMethod(const char* name, const ScriptValue* arguments, int count, ScriptValue* result)
{
    return callMethodByName(client(), name, arguments, count, result);
}

// --- Natives

void NetStreamObject::ctor(NetConnectionObject* connection, String* peerID)
{
    toplevel()->checkNullArgument(connection, "connection");
    if (!connection->get_connected())
        toplevel()->throwArgumentError(2126);
    // Only connections between players have others at their far end.
    if (peerID && !peerID->equals(core()->internCString("connectToZMS")))
        toplevel()->throwErrorOfClass(CoreClass::ArgumentError, 2129, peerID);
    const EnterSecurityContext scope(player(), toplevel()->getCurrentSecurityContext());
    ScriptObject* const peer = ScriptObject::Create(player());
    if (ScriptNetStream::Create(connection->connectionCore(), peer, this))
        setPeer(peer, kPeerClass);
}

void NetStreamObject::onResult(int streamId)
{
    requireStream();
    const Atom arguments[] = { Atom::Of(this), core()->intToAtom(streamId) };
    invoke(kSetStreamId, arguments, 2);
}

void NetStreamObject::dispose()
{
    requireStream().Dispose();
}

void NetStreamObject::checkFile(String* name)
{
    if (name->matchesLatin1IgnoreCase("asfunction:", 11, 0))
        toplevel()->throwErrorOfClass(CoreClass::SecurityError, 2157, name);
    SecurityContext* const context = toplevel()->getCurrentSecurityContext();
    int access = kAccessAllowed;
    {
        const Utf8StringCopy text(name);
        CrackedURL base, url;
        if (CrackURL(context->GetEffectiveBaseUrl().Text(), base) && url.SetUrlRelativeTo(text.c_str(), &base, false))
            access = ValidateRequestURL(player(), context, url.text.Text(), RequestKind::sound, false);
    }
    if (access != kAccessAllowed)
        toplevel()->throwAccessError(access);
}

// A name, where to begin and how long, in seconds, and whether what plays now is to end.
void NetStreamObject::play(const Atom* arguments, int count)
{
    constexpr int kMost = 4;
    if (count < 1)
        toplevel()->throwArgumentError(2001);
    Atom values[3 + kMost] = { Atom::Of(this), Atom::Of(core()->internCString("play")), kNullAtom };
    const int given = std::min(count, kMost);
    for (int i = 0; i < given; i++) {
        const bool isTime = i == 1 || i == 2;
        values[3 + i] = isTime ? core()->doubleToAtom(arguments[i].toNumber() * 1000) : arguments[i];
    }
    String* const name = core()->toStringOrNull(arguments[0]);
    const NetConnectionCore* const connection = requireStream().Connection();
    if (!connection)
        return;
    if (connection->IsLocal() && name)
        checkFile(name);
    invoke(kCall, values, 3 + given);
}

void NetStreamObject::set_client(Atom client)
{
    if (!client.isObject())
        toplevel()->throwTypeError(2004);
    m_client = client.object() == this ? nullptr : client.object();
}

uint32_t NetStreamObject::get_objectEncoding()
{
    NetConnectionCore* const connection = stream() ? stream()->Connection() : nullptr;
    if (NetConnectionObject* const object = connection ? ScriptNetConnectionCore::ObjectOf(connection) : nullptr)
        return object->get_objectEncoding();
    return static_cast<NetConnectionClass*>(toplevel()->playerClass<"NetConnection">())->get_defaultObjectEncoding();
}

bool NetStreamObject::get_checkPolicyFile()
{
    return requireStream().checkPolicyFile;
}

void NetStreamObject::set_checkPolicyFile(bool on)
{
    requireStream().checkPolicyFile = on;
}

SoundTransformObject* NetStreamObject::get_soundTransform()
{
    requireStream();
    return SoundTransformObject::make(toplevel(), m_transform);
}

void NetStreamObject::set_soundTransform(SoundTransformObject* value)
{
    if (!value)
        return;
    NetStream& target = requireStream();
    m_transform = value->ToPlayerTransform();
    target.Playback().SetSoundTransform(m_transform);
}
