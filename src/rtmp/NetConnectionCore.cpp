#include "rtmp/NetConnectionCore.h"

#include "config/CoreGlobals.h"
#include "memory/CStrings.h"
#include "memory/SerialStream.h"
#include "net/CrackedURL.h"
#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/movie/ScriptPlayer.h"
#include "rtmfp/RtmfpBridge.h"
#include "rtmfp/group/NetGroupCore.h"
#include "rtmp/NetConnections.h"
#include "rtmp/shared/SharedObjects.h"
#include "slvm1/Amf0Serializer.h"
#include "slvm1/NativeArguments.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <string>

static constexpr uint32_t kConnectTransaction = 1;
static constexpr int kFirstArgument = 3;  // of a command, behind name, transaction and an object
static constexpr double kMessagesMs = 20; // of a tick
static constexpr int kCommand = 20;
static constexpr int kCommand3 = 17; // with a zero byte in front
static constexpr int kSharedObject = 19;
static constexpr int kSharedObject3 = 16; // likewise

// --- Pending calls

ScriptObject* FindCallResponder(PendingCall* list, uint32_t id, uint32_t streamId)
{
    while (list && list->id != id)
        list = list->next;
    const auto peerStream = [](uint32_t stream) { return RtmfpBridge::IsPeerStream(stream) ? stream : 0; };
    return list && peerStream(list->streamId) == peerStream(streamId) ? static_cast<ScriptObject*>(list->responder)
                                                                      : nullptr;
}

void NetConnectionCore::AddPendingCall(PendingCall* call)
{
    call->next = m_pendingCalls;
    m_pendingCalls = call;
}

void NetConnectionCore::RemovePendingCall(uint32_t id)
{
    TracedPointer<PendingCall>* link = &m_pendingCalls;
    while (*link && (*link)->id != id)
        link = &(*link)->next;
    if (*link)
        *link = (*link)->next;
}

// --- Life

NetConnectionCore* NetConnectionCore::Create(CorePlayer* player, ScriptObject* object)
{
    if (!NetConnections::Of(*player))
        return nullptr;
    constexpr uint32_t kFlags = kGCZeroFill | kGCPointers | kGCFinalize;
    NetConnectionCore* const core = new (player->collector, kFlags) NetConnectionCore(player, object);
    core->Join();
    return core;
}

void NetConnectionCore::Join()
{
    m_object->SetNativeObject(this);
    if (NetConnections* const connections = NetConnections::Of(*m_player))
        connections->Add(this);
}

NetConnectionCore* NetConnectionCore::Of(const ScriptObject* object)
{
    const bool isConnection = object && object->GetKind() == ScriptObject::kNetConnection;
    return isConnection ? object->NativeDataAs<NetConnectionCore>() : nullptr;
}

NetConnectionCore::NetConnectionCore(CorePlayer* player, ScriptObject* object)
    : m_player(player)
{
    m_object = object;
}

NetConnectionCore::~NetConnectionCore()
{
    if (m_io)
        m_io->Abort();
}

// --- Streams

void NetConnectionCore::AddStream(ConnectionStream* stream)
{
    m_streams.Add(m_player->collector, Collector::GetWeakHandle(stream));
}

void NetConnectionCore::RemoveStream(const ConnectionStream* stream)
{
    for (int i = 0; i < m_streams.Count(); i++) {
        if (WeakHandle::Get(m_streams.At(i)) == stream) {
            m_streams.RemoveAt(i);
            return;
        }
    }
}

ConnectionStream* NetConnectionCore::FindStream(uint32_t id) const
{
    for (int i = 0; id && i < m_streams.Count(); i++) {
        auto* const stream = static_cast<ConnectionStream*>(WeakHandle::Get(m_streams.At(i)));
        if (stream && stream->streamId == id)
            return stream;
    }
    return nullptr;
}

void NetConnectionCore::Keep(CollectedObject* object)
{
    m_kept.Add(m_player->collector, object);
}

void NetConnectionCore::LetGo(CollectedObject* object)
{
    m_kept.Remove(object);
}

// --- URLs

bool NetConnectionCore::NormalizeURL(const char* text, const CrackedURL& base, CrackedURL& out)
{
    static constexpr const char* kSchemes[]
        = { "http:", "https:", "rtmp:", "rtmpt:", "rtmps:", "rtmpe:", "rtmpte:", "rtmfp:" };

    std::string scheme = "http:";
    const char* rest = text;
    for (const char* const known : kSchemes) {
        if (const char* const behind = SkipPrefixNoCase(text, known)) {
            scheme = known;
            rest = behind;
        }
    }
    if (!*rest)
        return false;
    if (strncmp(rest, "//", 2) == 0)
        return CrackURL((scheme + rest).c_str(), out);

    const size_t portLength = *rest == ':' ? 1 + strspn(rest + 1, "0123456789") : 0;
    const std::string port(rest, portLength);
    rest += portLength;
    const bool isRelative = *rest != '/';
    if (isRelative && (scheme[0] == 'r' || base.IsLocal()))
        return false;
    std::string whole;
    if (base.IsLocal())
        whole = scheme + "//localhost" + port + rest;
    else if (isRelative)
        whole = std::string(base.text.Text()).substr(0, std::string(base.text.Text()).rfind('/')) + port + "/" + rest;
    else
        whole = scheme + "//" + base.host.Text() + port + rest;
    return CrackURL(whole.c_str(), out);
}

static constexpr struct {
    const char* scheme;
    NetConnectionIO::Protocol protocol;
} kProtocols[] = {
    { "rtmp", NetConnectionIO::kRtmp },
    { "rtmpt", NetConnectionIO::kRtmpt },
    { "rtmps", NetConnectionIO::kRtmps },
    { "rtmpe", NetConnectionIO::kRtmpe },
    { "rtmpte", NetConnectionIO::kRtmpte },
    { "rtmfp", NetConnectionIO::kRtmfp },
};

const char* NetConnectionCore::ConnectedProxyType() const
{
    if (!m_isConnected)
        return nullptr;
    if (m_isTunnelled)
        return m_protocol == NetConnectionIO::kRtmps ? "HTTPS" : "HTTP";
    return m_io && m_io->IsThroughProxy() ? "CONNECT" : "none";
}

RtmfpBridge* NetConnectionCore::Bridge() const
{
    return m_isConnected && m_io ? m_io->Bridge() : nullptr;
}

const char* NetConnectionCore::ProtocolName() const
{
    for (const auto& known : kProtocols) {
        if (m_isConnected && m_io && known.protocol == m_protocol)
            return known.scheme;
    }
    return nullptr;
}

static NetConnectionIO::Protocol ProtocolOf(const CharString& scheme)
{
    for (const auto& known : kProtocols) {
        if (scheme.Equals(known.scheme))
            return known.protocol;
    }
    return NetConnectionIO::kNoProtocol;
}

namespace {

// The rest is the script's to say, by members of the connection's object.
class ParameterReader {
public:
    explicit ParameterReader(ScriptObject* object)
        : m_object(object)
    {
    }

    std::string Text(const char* name) const
    {
        const ScriptValue* const value = m_object->FindMemberByName(name);
        CharString text;
        if (value && value->IsString())
            m_object->GetPlayer()->ToStringInto(*value, text);
        return text.Text();
    }
    int Number(const char* name, int usual) const
    {
        const ScriptValue* const value = m_object->FindMemberByName(name);
        return value && value->IsNumber() ? TruncateToInt(value->GetNumber()) : usual;
    }
    bool Flag(const char* name, bool usual) const
    {
        const ScriptValue* const value = m_object->FindMemberByName(name);
        if (value && value->IsNumber())
            return value->GetNumber() != 0;
        return value && value->IsBoolean() ? value->GetBoolean() : usual;
    }

private:
    ScriptObject* const m_object;
};

} // namespace

static std::array<uint8_t, 16> StartupKeyOf(const CorePlayer& player)
{
    std::array<uint8_t, 16> key = {};
    const std::string_view digits = player.globals->config.rtmfpStartupKey.Text();
    for (size_t i = 0; i < key.size() && digits.size() == 2 * key.size(); i++)
        std::from_chars(digits.data() + 2 * i, digits.data() + 2 * i + 2, key[i], 16);
    return key;
}

static RtmpConnectParams ReadParameters(ScriptObject* object, const CrackedURL& url, int protocol)
{
    const ParameterReader read(object);
    RtmpConnectParams params;
    params.host = url.host.Text();
    params.port = url.namesPort ? url.port : -1;
    params.protocol = protocol;
    params.tunnel = { read.Text("contentType"), read.Flag("combinePackets", true) };
    params.uri = url.text.Text();
    params.startupKey = StartupKeyOf(*object->GetPlayer());
    params.maxPeers = size_t(std::clamp(read.Number("maxPeerConnections", 8), 0, 100));
    params.zpadZone = read.Number("zpadZone", -1);
    params.zpadPort = uint16_t(read.Number("zpadPort", 67));
    params.zpadOnly = read.Flag("zpadOnly", false);
    params.zpadWait = read.Number("zpadWait", params.zpadOnly ? 250 : 100);

    const std::string type = read.Text("proxyType");
    if (type == "HTTP" && (protocol == NetConnectionIO::kRtmp || protocol == NetConnectionIO::kRtmps)) {
        params.tunnel.isSecure = protocol == NetConnectionIO::kRtmps;
        params.protocol = NetConnectionIO::kRtmpt;
    } else if (type == "CONNECT" || type == "best") {
        params.proxyUse = ProxyUse::connect;
    } else if (type == "CONNECTOnly") {
        params.proxyUse = ProxyUse::connectOnly;
    }
    return params;
}

// --- Connecting

bool NetConnectionCore::Connect(const ScriptValue& given, const ScriptValue* arguments, int count)
{
    Close();
    if (!NetConnections::Of(*m_player)) // the player ends, and its threads with it
        return false;
    if (given.IsNull() || given.IsUndefined()) {
        SetConnected(true);
        DispatchStatus("NetConnection.Connect.Success", "status");
        return true;
    }
    CharString text;
    m_player->ToStringInto(given, text);
    if (StrCmpNoCase(text.Text(), "rtmfp:") == 0)
        return ConnectToGroups();
    const SecurityContext* const context = m_object->GetEffectiveSecurityContext();
    CrackedURL base, url;
    if (!context || !CrackURL(context->GetEffectiveBaseUrl().Text(), base) || !NormalizeURL(text.Text(), base, url)
        || ValidateRequestURL(m_player, context, url.text.Text(), RequestKind::data, false) != kAccessAllowed)
        return false;
    if (url.scheme.Equals("http") || url.scheme.Equals("https")) {
        m_uri = url.text.Text();
        m_object->SetStringMemberByName("uri", m_uri.c_str());
        m_remoting = std::make_unique<RemotingCalls>(*this, m_uri);
        return true;
    }
    const NetConnectionIO::Protocol protocol = ProtocolOf(url.scheme);
    if (protocol == NetConnectionIO::kNoProtocol || !NetConnections::Of(*m_player)->HasRoom())
        return false;
    m_uri = url.text.Text();
    m_object->SetStringMemberByName("uri", m_uri.c_str());
    m_protocol = protocol;
    const RtmpConnectParams params = ReadParameters(m_object, url, protocol);
    m_isTunnelled = params.protocol == NetConnectionIO::kRtmpt || params.protocol == NetConnectionIO::kRtmpte;
    return Start(params) && SendConnect(url, arguments, count);
}

bool NetConnectionCore::Start(const RtmpConnectParams& params)
{
    const std::shared_ptr<NetConnectionIO> io = NetConnectionIO::StartConnect(m_player, params);
    // Scripts that ran since the close may have connected, too: nobody else would end that thread.
    if (m_io)
        m_io->Abort();
    m_io = io;
    return m_io != nullptr;
}

// Without a server there are only the groups of this network.
bool NetConnectionCore::ConnectToGroups()
{
    m_uri = "rtmfp:";
    m_object->SetStringMemberByName("uri", m_uri.c_str());
    m_protocol = NetConnectionIO::kRtmfp;
    if (!NetConnections::Of(*m_player)->HasRoom() || !Start(ReadParameters(m_object, CrackedURL(), m_protocol)))
        return false;
    SetConnected(true);
    DispatchStatus("NetConnection.Connect.Success", "status");
    return true;
}

// What servers of this protocol expect to know of a client.
bool NetConnectionCore::SendConnect(const CrackedURL& url, const ScriptValue* arguments, int count)
{
    std::string app = url.path.Text();
    if (app.starts_with('/'))
        app.erase(0, 1);
    if (!url.query.IsEmpty())
        app += std::string("?") + url.query.Text();
    // The root movie's address may hold a ticket to the meeting, which is for its own server.
    const SecurityContext* const context = m_object->GetEffectiveSecurityContext();

    ScriptObject* const facts = m_player->NewObject();
    const ScriptValue value = ScriptValue::FromObject(facts);
    facts->SetStringMemberByName("app", app.c_str());
    facts->SetStringMemberByName("zyrelVer", "WIN 11,2,385,0");
    facts->SetStringMemberByName("swfUrl", context ? context->GetUrl().Text() : "");
    facts->SetStringMemberByName("tcUrl", url.text.Text());
    facts->SetBooleanMemberByName("zpad", false); // until one is found: TellOfProxy
    facts->SetNumberMemberByName("capabilities", 239);
    facts->SetNumberMemberByName("audioCodecs", 3575);
    facts->SetNumberMemberByName("videoCodecs", 252);
    facts->SetNumberMemberByName("videoFunction", 1);
    facts->SetMemberByName("pageUrl", ScriptValue());
    facts->SetNumberMemberByName("objectEncoding", ObjectEncoding());
    if (SendCommand(nullptr, "connect", kConnectTransaction, value, arguments, count))
        return true;
    DropTransport(true);
    return false;
}

void NetConnectionCore::SetConnected(bool connected)
{
    m_isConnected = connected;
    m_object->SetBooleanMemberByName("isConnected", connected);
}

void NetConnectionCore::Close()
{
    if (m_remoting) {
        DropTransport(true);
        return;
    }
    if (!m_io && !m_isConnected)
        return;
    DropTransport(false);
    DispatchStatus("NetConnection.Connect.Closed", "status");
}

void NetConnectionCore::DropTransport(bool atOnce)
{
    NetConnections* const connections = NetConnections::Of(*m_player);
    const std::shared_ptr<NetConnectionIO> io = std::move(m_io);
    if (io && !atOnce && connections)
        connections->LetClose(io);
    else if (io)
        io->Abort();
    m_io.reset();
    m_remoting.reset();
    m_attempt++;
    m_pendingCalls = nullptr;
    m_peerEvents.clear();
    m_kept.Clear();
    m_serverCapabilities = 0;
    SetConnected(false);
    DropStreams();
}

// They stay with the object and may be used on the next server.
void NetConnectionCore::DropStreams()
{
    for (int i = 0; i < m_streams.Count(); i++) {
        if (auto* const stream = static_cast<ConnectionStream*>(WeakHandle::Get(m_streams.At(i))))
            stream->OnConnectionEnded();
    }
    if (SharedObjects* const objects = SharedObjects::Of(*m_player))
        objects->OnConnectionEnded(this);
}

// --- Sending

bool NetConnectionCore::Call(const char* name, ScriptObject* responder, const ScriptValue* arguments, int count)
{
    if (!m_remoting && (!m_isConnected || !m_io))
        return false;
    const uint32_t id = responder ? m_nextTransaction++ : 0;
    ScriptValue none;
    none.SetNull();
    const bool isSent = m_remoting ? m_remoting->Call(name, id, arguments, count)
                                   : SendCommand(nullptr, name, id, none, arguments, count);
    if (!isSent)
        return false;
    if (responder)
        AddPendingCall(new (m_player->collector, kGCZeroFill | kGCPointers | kGCFinalize) PendingCall(responder, id));
    return true;
}

bool NetConnectionCore::SendCommand(MessageStream* channel, const char* name, uint32_t id, const ScriptValue& object,
    const ScriptValue* arguments, int count)
{
    if (count > kMaxValues - kFirstArgument)
        return false;
    const uint32_t attempt = m_attempt;
    ScriptValue values[kMaxValues];
    values[0] = m_player->MakeString(name);
    values[1] = m_player->MakeNumberValue(id);
    values[2] = object;
    std::copy_n(arguments, count, values + kFirstArgument);
    // The server learns only by "connect" what else it may expect.
    const bool isAmf3 = ObjectEncoding() == 3 && id != kConnectTransaction;
    SerialStream out;
    if (isAmf3)
        out.WriteByte(0);
    // Getters among the arguments may close the connection.
    return WriteValues(out, values, kFirstArgument + count, !isAmf3) && m_io && attempt == m_attempt
        && out.Size() <= TCMessage::kMaxLength
        && (channel ? *channel : m_io->commands)
               .SendData(isAmf3 ? kCommand3 : kCommand, 0, out.Data(), uint32_t(out.Size()));
}

// --- Values

bool NetConnectionCore::WriteValues(SerialStream& out, const ScriptValue* values, int count, bool onlyAmf0)
{
    Amf0Serializer serializer(m_player);
    for (int i = 0; i < count; i++)
        serializer.WriteValue(values[i], false);
    out.WriteBytes(serializer.stream.Data(), serializer.stream.Size());
    return !serializer.stream.Failed() && !out.Failed();
}

int NetConnectionCore::ReadValues(const uint8_t* bytes, uint32_t size, ScriptValue* values, int room, uint32_t* used)
{
    Amf0Serializer in(m_player, bytes, size);
    int count = 0;
    while (in.stream.Remaining() && count < room) {
        in.ReadValue(values[count++], false);
        if (in.stream.Failed())
            return -1;
    }
    if (used)
        *used = uint32_t(in.stream.Position());
    return used || !in.stream.Remaining() ? count : -1;
}

ScriptValue NetConnectionCore::MemberOf(const ScriptValue& object, const char* name)
{
    const ScriptValue* const member = object.IsObject() ? object.GetObject()->FindMemberByName(name) : nullptr;
    return member ? *member : ScriptValue();
}

// --- At a web server

bool NetConnectionCore::AddHeader(const char* name, bool mustUnderstand, const ScriptValue& value)
{
    return m_remoting && m_remoting->SetHeader(name, mustUnderstand, value);
}

uint32_t NetConnectionCore::OnRemotingMessage(const std::string& target, const ScriptValue& value)
{
    const size_t end = target.rfind('/');
    if (end == target.npos) {
        ScriptValue unused;
        CallClient(m_player->MakeString(target.c_str()), &value, 1, &unused);
        return 0;
    }
    const size_t start = end ? target.rfind('/', end - 1) + 1 : 0; // behind a slash, or the first
    uint32_t id = 0;
    const auto [last, error] = std::from_chars(target.data() + start, target.data() + end, id);
    if (error != std::errc() || last != target.data() + end)
        return 0;
    const std::string method = target.substr(end + 1);
    if (method == "onResult" || method == "onStatus")
        OnCallAnswer(id, method == "onResult", value);
    else
        RemovePendingCall(id);
    return id;
}

void NetConnectionCore::FailCall(uint32_t id)
{
    OnCallAnswer(id, false, MakeInfo("NetConnection.Call.Failed", "error"));
}

// --- Status

void NetConnectionCore::DispatchStatus(const char* code, const char* level, uint32_t streamId)
{
    m_statuses.push_back({ code, level, streamId });
    m_player->RequestImmediateTick();
}

ScriptValue NetConnectionCore::MakeInfo(const char* code, const char* level)
{
    ScriptObject* const info = m_player->NewObject();
    info->SetStringMemberByName("code", code);
    info->SetStringMemberByName("level", level);
    return ScriptValue::FromObject(info);
}

bool NetConnectionCore::RaiseStatus(const ScriptValue& info)
{
    const auto handles = [&](ScriptObject* object) {
        const ScriptValue* const handler = object->FindMemberByName("onStatus");
        return handler && handler->IsObject() && handler->GetObject()->IsFunction()
            && m_player->CallMethodByName(object, "onStatus", &info, 1);
    };
    if (handles(m_object))
        return true;
    const ScriptValue* const system = m_player->GetGlobalObject()->FindMemberByName("System");
    return system && system->IsObject() && handles(system->GetObject());
}

// --- Receiving

void NetConnectionCore::ServiceFrame()
{
    if (m_remoting)
        m_remoting->Service();
    if (!m_io && m_statuses.empty() && m_streams.Count() == 0)
        return;
    const EnterSecurityContext scope(m_object);
    // Those that handlers cause are for the next tick: a handler may always cause another one.
    for (size_t waiting = m_statuses.size(); waiting && !m_statuses.empty(); waiting--) {
        const Status status = m_statuses.front();
        m_statuses.erase(m_statuses.begin());
        const ScriptValue info = MakeInfo(status.code, status.level);
        const ConnectionStream* const stream = status.streamId ? FindStream(status.streamId) : nullptr;
        if (stream && stream->GetScriptObject() && strncmp(status.code, "NetStream", 9) == 0)
            info.GetObject()->SetMemberByName("stream", ScriptValue::FromObject(stream->GetScriptObject()));
        RaiseStatus(info);
    }
    HandleWaiting(m_player->Now() + kMessagesMs);
    // Scripts run here: streams come, which join the end, and go.
    for (int i = 0; i < m_streams.Count(); i++) {
        if (auto* const stream = static_cast<ConnectionStream*>(WeakHandle::Get(m_streams.At(i))))
            stream->ServiceFrame();
        else
            m_streams.RemoveAt(i--);
    }
}

void NetConnectionCore::HandleWaiting(double endMs)
{
    while (m_io) {
        const bool hasEnded = m_io->HasEnded(); // asked first: then nothing more comes behind the last message
        m_current = m_io->inbox.Take();
        HandlePeerEvents(); // those that came before the message, at least
        if (!m_io)
            return;
        if (!m_current) {
            if (hasEnded)
                OnTransportEnded();
            return;
        }
        if (IsStreamMedia(*m_current))
            m_io->inbox.GiveToReceiver(std::move(m_current));
        else
            OnMessage(*m_current);
        m_current.reset();
        if (m_player->Now() > endMs) {
            m_player->RequestImmediateTick();
            return;
        }
    }
}

// Scripts run here, which may leave by a jump, or close the connection.
void NetConnectionCore::HandlePeerEvents()
{
    if (RtmfpBridge* const bridge = Bridge()) {
        for (PeerEvent& event : bridge->TakePeerEvents())
            m_peerEvents.push_back(std::move(event));
    }
    while (!m_peerEvents.empty()) {
        m_peerEvent = std::move(m_peerEvents.front());
        m_peerEvents.pop_front();
        ConnectionStream* const stream = FindStream(m_peerEvent.streamId);
        if (m_peerEvent.kind == PeerEvent::asked)
            WelcomePeer();
        else if (stream)
            stream->OnPeerEvent(m_peerEvent);
    }
}

void NetConnectionCore::WelcomePeer()
{
    bool isWelcome = false;
    ForEachStream([&](ConnectionStream* stream) { isWelcome = isWelcome || stream->OnPeerEvent(m_peerEvent); });
    if (RtmfpBridge* const bridge = isWelcome ? nullptr : Bridge())
        bridge->DisconnectPeer(m_peerEvent.streamId);
}

void NetConnectionCore::OnMessage(const TCMessage& message)
{
    const int type = message.Type();
    if (type == kCommand || type == kCommand3)
        OnCommand(message);
    else if (type == kRtmpUserControl)
        OnUserControl(message);
    else if ((type == kSharedObject || type == kSharedObject3) && SharedObjects::Of(*m_player))
        SharedObjects::Of(*m_player)->OnMessage(this, message);
}

void NetConnectionCore::OnUserControl(const TCMessage& message)
{
    SerialStream in(message.Payload(), message.Length());
    const uint16_t event = in.ReadU16();
    if (ConnectionStream* const stream = FindStream(ConcernedStream(message)))
        stream->OnStreamEvent(event);
}

void NetConnectionCore::OnTransportEnded()
{
    const bool wasConnected = m_isConnected;
    DropTransport(true);
    if (wasConnected)
        RaiseStatus(MakeInfo("NetConnection.Connect.Closed", "status"));
    else
        RaiseStatus(MakeInfo("NetConnection.Connect.Failed", "error"));
}

// Name, transaction, an object that only connecting uses, and what the command brings.
void NetConnectionCore::OnCommand(const TCMessage& message)
{
    const uint32_t skipped = message.Type() == kCommand3 ? 1 : 0;
    if (message.Length() <= skipped)
        return;
    ScriptValue values[kMaxValues];
    const int count = ReadValues(message.Payload() + skipped, message.Length() - skipped, values, kMaxValues);
    if (count < 2 || !values[0].IsString() || !values[1].IsNumber())
        return;
    const uint32_t id = uint32_t(TruncateToInt(values[1].GetNumber()));
    const ScriptValue* const arguments = values + kFirstArgument;
    const int argumentCount = std::max(count - kFirstArgument, 0);

    CharString name;
    m_player->ToStringInto(values[0], name);
    const uint32_t streamId = message.GetStreamId();
    const bool isResult = name.Equals("_result");
    if (isResult || name.Equals("_error")) {
        if (id == kConnectTransaction && streamId == 0)
            OnConnectAnswer(isResult, values[2], arguments[0]);
        else
            OnCallAnswer(id, isResult, arguments[0], streamId);
    } else if (streamId != 0) {
        OnStreamCall(streamId, name.Text(), id, arguments, argumentCount);
    } else if (name.Equals("onStatus")) {
        RaiseStatus(arguments[0]);
    } else {
        OnServerCall(values[0], id, arguments, argumentCount);
    }
}

void NetConnectionCore::OnConnectAnswer(bool isAccepted, const ScriptValue& properties, const ScriptValue& info)
{
    if (m_isConnected)
        return;
    const ScriptValue capabilities = MemberOf(properties, "capabilities");
    m_serverCapabilities = capabilities.IsNumber() ? uint32_t(TruncateToInt(capabilities.GetNumber())) : 0;
    if (isAccepted) {
        SetConnected(true);
        TellPlaces();
    } else {
        DropTransport(true);
    }
    if (info.IsObject())
        RaiseStatus(info);
    else
        RaiseStatus(isAccepted ? MakeInfo("NetConnection.Connect.Success", "status")
                               : MakeInfo("NetConnection.Connect.Rejected", "error"));
}

// Where peers on the same networks reach this program: the server tells them.
void NetConnectionCore::TellPlaces()
{
    const RtmfpBridge* const bridge = Bridge();
    if (!bridge || bridge->GetNames().places.empty() || m_player->globals->config.disallowP2PUplink)
        return;
    ScriptValue none, places[kMaxValues - kFirstArgument];
    none.SetNull();
    int count = 0;
    for (const std::string& place : bridge->GetNames().places)
        places[count++] = m_player->MakeString(place.c_str());
    SendCommand(nullptr, "setPeerInfo", 0, none, places, count);
}

void NetConnectionCore::OnCallAnswer(uint32_t id, bool isResult, const ScriptValue& value, uint32_t streamId)
{
    ScriptObject* const responder = FindCallResponder(m_pendingCalls, id, streamId);
    if (!responder)
        return;
    RemovePendingCall(id);
    if (NetGroupCore* const group = NetGroupCore::Of(responder))
        group->OnMembers(value);
    else
        CallResponder(responder, isResult, value);
}

void NetConnectionCore::CallResponder(ScriptObject* responder, bool isResult, const ScriptValue& value)
{
    m_player->CallMethodByName(responder, isResult ? "onResult" : "onStatus", &value, 1);
}

// A server may call what the content has written for it, and close; no other built-in.
bool NetConnectionCore::CallClient(
    const ScriptValue& name, const ScriptValue* arguments, int count, ScriptValue* result)
{
    CharString text;
    m_player->ToStringInto(name, text);
    const ScriptValue* const member = m_object->FindMember(m_player->ToName(name));
    ScriptObject* const method = member && member->IsObject() ? member->GetObject() : nullptr;
    const bool isCallable = method && (method->AsScriptFunction() || (method->IsFunction() && text.Equals("close")));
    if (!isCallable)
        return false;
    CallRequest request;
    request.thisValue = ScriptValue::FromObject(m_object);
    request.function = ScriptValue::FromObject(method);
    m_player->CallFunction(request, arguments, count, result);
    return true;
}

void NetConnectionCore::OnServerCall(const ScriptValue& name, uint32_t id, const ScriptValue* arguments, int count)
{
    const uint32_t attempt = m_attempt;
    ScriptValue result;
    const bool isCalled = CallClient(name, arguments, count, &result);
    if (attempt == m_attempt) // the function may have connected to another server
        Answer(nullptr, id, isCalled, result);
}

void NetConnectionCore::OnStreamCall(
    uint32_t streamId, const char* name, uint32_t id, const ScriptValue* arguments, int count)
{
    const uint32_t attempt = m_attempt;
    ScriptValue result;
    ConnectionStream* stream = FindStream(streamId);
    if (!stream)
        return;
    const bool isCalled = stream->OnCommand(name, arguments, count, &result);
    stream = attempt == m_attempt ? FindStream(streamId) : nullptr;
    if (MessageStream* const channel = stream ? stream->Channel() : nullptr)
        Answer(channel, id, isCalled, result);
}

void NetConnectionCore::Answer(MessageStream* channel, uint32_t id, bool isCalled, const ScriptValue& result)
{
    if (!id || !m_io)
        return;
    ScriptValue none;
    none.SetNull();
    const ScriptValue value = isCalled ? result : MakeInfo("NetConnection.Call.Failed", "error");
    SendCommand(channel, isCalled ? "_result" : "_error", id, none, &value, 1);
}
