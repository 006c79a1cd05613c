// What a NetStream says to a server, and what it hears from there.

#include "host/runtime/PlayerTrace.h"
#include "media/stream/NetStream.h"
#include "memory/SerialStream.h"
#include "player/CorePlayer.h"
#include "player/FrameLoop.h"
#include "player/script/ScriptObject.h"
#include "player/script/ScriptValues.h"
#include "rtmp/NetConnectionCore.h"

#include <algorithm>
#include <cmath>
#include <string_view>
#include <utility>

// Turns what script asks of a stream into commands and control messages for the server, and turns
// what the server says back into changes of playback state. CallServer takes calls by name: peers
// get the first chance, then handlers for play, publish, play2, seek and pause change m_mode and
// m_playback, and SendCommand passes on what they did not settle themselves. OnCommand, OnStatus
// and OnStreamEvent work the other way. Both directions share m_asked, the names played but not
// yet answered, m_awaitsBegin, which holds from a restart until the server begins the stream, and
// the flags for pausing, resting and switching.
static ScriptValue ArgumentAt(const ScriptValue* arguments, int count, int index)
{
    return index < count ? arguments[index] : ScriptValue();
}

// --- Sending

bool NetStream::SendCommand(const char* name, ScriptObject* responder, const ScriptValue* arguments, int count)
{
    if (!m_connection || !m_connection->IO())
        return false;
    // A transaction number is drawn only when an answer has to find its responder; 0 asks for
    // none.
    const uint32_t id = responder ? m_connection->NextTransaction() : 0;
    constexpr int kFirst = 3;
    // The name, the number and a null go ahead of the arguments, so these must leave three places
    // free in the fixed array.
    if (count > kMaxValues - kFirst)
        return false;
    ScriptValue values[kMaxValues];
    values[0] = m_player->values.MakeString(name);
    values[1] = m_player->values.MakeNumberValue(id);
    values[2].SetNull();
    std::copy_n(arguments, count, values + kFirst);
    const bool isAmf3 = m_connection->ObjectEncoding() == 3;
    SerialStream out;
    // In the AMF3 message types a zero byte comes before the values.
    if (isAmf3)
        out.WriteByte(0);
    const bool isWritten = m_connection->WriteValues(out, values, kFirst + count);
    // Getters among the arguments may have disposed of the stream.
    if (!m_connection || !isWritten || out.Size() > TCMessage::kMaxLength)
        return false;
    // Registered only once the values are encoded and fit, so that a refused command leaves no
    // responder waiting, and before sending, so that the answer can find it.
    if (responder)
        m_connection->AddPendingCall(
            new (m_player->collector, kGCZeroFill | kGCPointers | kGCFinalize) PendingCall(responder, id, streamId));
    return m_playback->publisher->data.SendData(isAmf3 ? kCommand3Message : kCommandMessage,
        uint32_t(m_player->frames.Now()), out.Data(), uint32_t(out.Size()));
}

bool NetStream::SendData(const ScriptValue* arguments, int count)
{
    if ((m_mode != Mode::publishing && !peers.Is(PeerRoad::Role::subscriber)) || count < 1 || !m_connection)
        return false;
    const bool isAmf3 = m_connection->ObjectEncoding() == 3;
    SerialStream out;
    if (isAmf3)
        out.WriteByte(0);
    const bool isWritten = m_connection->WriteValues(out, arguments, count);
    StreamPublisher& publisher = *m_playback->publisher;
    // The message stays null when encoding fails or the result is too long; it is then neither
    // counted nor sent directly.
    std::unique_ptr<TCMessage> message = isWritten && out.Size() <= TCMessage::kMaxLength
        ? publisher.data.MakeMessage(
            isAmf3 ? kData3Message : kDataMessage, publisher.clock.Now(), out.Data(), uint32_t(out.Size()))
        : nullptr;
    if (message)
        publisher.statistics.NoteReceived(kDataMessage, message->Length());
    // The direct way lends the message to the audience and reports success, while the other way
    // gives up ownership and returns what the queue says.
    if (message && publisher.IsDirect())
        publisher.audience.Send(*message);
    else
        return publisher.data.Send(std::move(message));
    return true;
}

void NetStream::SetStreamId(uint32_t id)
{
    if (!m_connection || IsLocal())
        return;
    streamId = id;
    // An id of 0 detaches the playback from the connection.
    m_playback->Connect(id ? m_connection->IO() : nullptr, id);
    // This must follow the assignment of streamId, since SendBufferTime does nothing while the id
    // is 0.
    if (bufferMs)
        SendBufferTime();
}

// Servers send ahead so much.
void NetStream::SendBufferTime()
{
    if (!m_connection || !m_connection->IO() || !streamId)
        return;
    SerialStream out;
    out.WriteU16(ControlEvent::kSetBufferLength);
    out.WriteU32(streamId);
    out.WriteU32(bufferMs);
    m_connection->IO()->SendUserControl(out.Data(), uint32_t(out.Size()));
}

// --- Commands

bool NetStream::CallServer(const char* name, ScriptObject* responder, const ScriptValue* arguments, int count)
{
    const std::string_view command(name);
    // Without a boolean, "pause" is a toggle: called with no arguments at 12.5 seconds of a
    // running stream, it becomes pause(true, 12500). The second call has its boolean and so does
    // not come here again, and the code below can read arguments[0] without checking count.
    if (command == "pause" && !ArgumentAt(arguments, count, 0).IsBoolean()) { // servers want to hear which
        const ScriptValue values[] = { ScriptValue::FromBoolean(!m_playback->IsPaused()),
            count > 1 ? arguments[1] : m_player->values.MakeNumberValue(Time() * 1000) };
        return CallServer(name, responder, values, 2);
    }
    if (peers.Call(name, arguments, count))
        return true;
    // After "play" and "publish" the command still goes to the server. The other handlers return
    // true when they have dealt with the call, and then the original command must not be sent as
    // well.
    if (command == "play")
        PlayStream(arguments, count);
    else if (command == "publish")
        Publish(arguments, count);
    else if (((command == "play2" || command == "loadMetadata") && Play2(arguments, count, responder))
        || (command == "seek" && SeekStream(arguments, count))
        || (command == "pause" && PauseStream(arguments[0].GetBoolean())))
        return true;
    return SendCommand(name, responder, arguments, count);
}

// A name, where to begin, how long, and whether what plays now is to end.
void NetStream::PlayStream(const ScriptValue* arguments, int count)
{
    constexpr int kResets = 3;
    constexpr size_t kMostAsked = 100; // of a server that never answers
    if (m_mode == Mode::publishing)
        CloseStream();
    const ScriptValue name = ArgumentAt(arguments, count, 0);
    const ScriptValue resets = ArgumentAt(arguments, count, kResets);
    // play(false) ends playback here, and CallServer then passes it on to the server.
    if (name.IsBoolean() && !name.GetBoolean()) {
        m_playback->Stop();
        m_mode = Mode::idle;
        return;
    }
    // With false as the fourth argument, a running stream keeps its state and buffer, and the new
    // name is not added to m_asked.
    const bool goesOn = m_mode == Mode::playing && resets.IsBoolean() && !resets.GetBoolean();
    m_mode = Mode::playing;
    if (goesOn)
        return;
    if (name.IsString()) {
        CharString film;
        m_player->values.ToStringInto(name, film);
        // Each name stands in the list once, with the latest at the back: A, B and then A again
        // gives B, A. IsOfEarlierFilm depends on that order.
        std::erase(m_asked, film.Text());
        if (m_asked.size() == kMostAsked)
            m_asked.erase(m_asked.begin());
        m_asked.push_back(film.Text());
    }
    m_isRecorded = false;
    m_metaWidth = m_metaHeight = 0;
    m_complete.reset();
    ForgetServer();
    ClearFacts();
    m_playback->SetBufferTime(bufferMs);
    m_playback->SetMostBufferTime(bufferMaxMs);
    // The stream counts as live until the server sends kStreamIsRecorded.
    m_playback->SetLive(true);
    ApplyHistory();
    // Asked before Play, so that the answer is about what went before. A first film has no older
    // messages to wait out.
    const bool hasPlayed = m_playback->HasPlayed();
    m_playback->Play();
    if (hasPlayed)
        AwaitBegin();
}

// What it played before may still be on its way, and the news of that one's end.
void NetStream::AwaitBegin()
{
    // While this is set, ends told by the server are ignored; OnStreamEvent clears it at the
    // stream's begin.
    m_awaitsBegin = true;
    m_playback->DiscardUntilBegin();
}

// The same with an object, and with ways to go from one stream to another.
bool NetStream::Play2(const ScriptValue* arguments, int count, ScriptObject* responder)
{
    // False lets CallServer send the original command, with any offset written into the caller's
    // own object below; true means that it was settled here.
    const ScriptValue options = ArgumentAt(arguments, count, 0);
    if (!options.IsObject())
        return false;
    const auto option = [&](const char* name) {
        const ScriptValue* const member = options.GetObject()->FindMemberByName(name);
        return member ? *member : ScriptValue();
    };
    CharString transition("reset");
    if (option("transition").IsString())
        m_player->values.ToStringInto(option("transition"), transition);
    // "stop" becomes play(false), which PlayStream takes as the end.
    if (transition.Equals("stop")) {
        const ScriptValue no = ScriptValue::FromBoolean(false);
        return CallServer("play", responder, &no, 1);
    }
    // With nothing buffered and no time played there is nothing to resume, so the call falls
    // through and is handled as an ordinary play.
    if (transition.Equals("resume") && (BufferLength() > 0 || Time() > 0)) {
        options.GetObject()->SetNumberMemberByName("offset", Time());
        m_isServerResting = false;
        m_playback->DiscardUntilBegin();
        return false;
    }
    if (transition.Equals("switch")) {
        const ScriptValue offset = option("offset");
        if (!offset.IsNumber())
            return false;
        if (offset.GetNumber() < 0) {
            // Beyond what the decoder has already, and not so far that the viewer waits for it.
            const double next = m_playback->BeginSwitch().Seconds();
            PlayerTrace("NetStream::play2 Switch: time=%g Offset=%g", Time(), next);
            options.GetObject()->SetNumberMemberByName("offset", next);
            m_isSwitching = true;
        } else if (offset.GetNumber() <= Time()) {
            // The failure is queued as a status and the server hears nothing of the switch.
            m_statuses.push_back(
                { "NetStream.Play.Failed", "error", "Switch offset is earlier than current stream time" });
            return true;
        } else {
            m_playback->BeginSwitch();
            m_isSwitching = true;
        }
        return false;
    }
    const bool appends = transition.Equals("append");
    if ((!appends && !transition.Equals("reset") && !transition.Equals("resume")) || !option("streamName").IsString())
        return false;

    const ScriptValue start = option("start");
    const ScriptValue length = option("len");
    // Seconds become milliseconds, and a missing start or length becomes -2 or -1. A start of 5
    // and a len of 10 give play(name, 5000, 10000); a len of 10 alone gives play(name, -2, 10000).
    ScriptValue values[4]
        = { option("streamName"), m_player->values.MakeNumberValue(start.IsNumber() ? start.GetNumber() * 1000 : -2),
              m_player->values.MakeNumberValue(length.IsNumber() ? length.GetNumber() * 1000 : -1),
              ScriptValue::FromBoolean(false) };
    // Trailing defaults are left out, but "append" needs all four, because the false that keeps
    // the current film going is the last.
    const int given = appends ? 4 : length.IsNumber() ? 3 : start.IsNumber() ? 2 : 1;
    return CallServer("play", responder, values, given);
}

bool NetStream::PauseStream(bool wanted)
{
    PlayerTrace("NetStream::%s %x", wanted ? "pause" : "resume", streamId);
    // Resuming a closed stream starts it again, and the server still gets the command.
    if (m_mode == Mode::idle && !wanted) {
        PlayAgain();
        return false;
    }
    if (m_mode != Mode::playing)
        return false;
    // PauseBuffered sends its own command, so true keeps CallServer from sending a second one.
    if (m_isRecorded && bufferMs) {
        PauseBuffered(wanted);
        return true;
    }
    // What a live stream says meanwhile is lost.
    if (wanted != m_playback->IsPaused() && !wanted && !m_isRecorded)
        m_playback->Restart();
    m_playback->SetPaused(wanted);
    return false;
}

// A server that sends a recorded stream goes on for a while, so that the stream can, too, as
// soon as it is resumed.
void NetStream::PauseBuffered(bool wanted)
{
    constexpr uint32_t kEnoughMs = 600000;
    if (wanted == m_playback->IsPaused())
        return;
    m_playback->SetPaused(wanted);
    m_playback->QueueStatus(wanted ? "NetStream.Pause.Notify" : "NetStream.Unpause.Notify");
    if (wanted) {
        // With a bufferMs of 1000 the limit is the larger of 2000 and 600000, so up to ten minutes
        // of buffer the server may run on. The 64-bit product keeps a large bufferMs from
        // overflowing.
        m_serverRunsOn = BufferLength() <= std::max(2 * uint64_t(bufferMs), uint64_t(kEnoughMs));
        SendPause(m_serverRunsOn ? "pauseRaw" : "pause", true);
        return;
    }
    m_playback->QueueStatus("NetStream.Play.Start");
    // If the server never stopped, what it sent joins on without a gap and nothing is discarded.
    // Otherwise it starts anew from the newest message, and the playback waits for that begin.
    if (std::exchange(m_serverRunsOn, false)) {
        SendPause("pauseRaw", false);
        return;
    }
    m_isServerResting = false;
    SendPause("pause", false);
    m_playback->DiscardUntilBegin(true);
}

// After a "pause" the server goes on behind what has come.
void NetStream::SendPause(const char* name, bool isPaused)
{
    const bool isRaw = std::string_view(name) == "pauseRaw";
    // The raw form gives the playing time cut to whole seconds, so 12.7 seconds is sent as 12000.
    const double ms = isRaw ? std::floor(Time()) * 1000 : m_playback->NewestTime().Ms();
    const ScriptValue values[] = { ScriptValue::FromBoolean(isPaused), m_player->values.MakeNumberValue(ms) };
    if (isRaw)
        PlayerTrace("NetStream::%x Sending Raw-%s at %d time", streamId, isPaused ? "pause" : "resume", int(ms));
    SendCommand(name, nullptr, values, 2);
    // Only a real "pause" is counted, not a raw one or a resume; OnStatus swallows one
    // Pause.Notify for each.
    m_pausesSent += isPaused && !isRaw;
}

void NetStream::ServicePause()
{
    constexpr uint32_t kEnoughMs = 60000;
    constexpr double kFewMs = 30000;
    // A resting server is woken below 30 seconds of buffer, or below bufferMs if that is more.
    // TellOfBufferSeek lets it rest only above 90 seconds, and the gap keeps it from being
    // switched to and fro.
    if (m_isServerResting && BufferLength() < std::max<double>(bufferMs, kFewMs))
        Transmit(true);
    // A server running on through a pause is stopped once enough has come: with a bufferMs of 5000
    // that is 60000, or maxPauseBufferMs if that is lower.
    if (!m_serverRunsOn
        || BufferLength() < std::min<double>(maxPauseBufferMs, std::max(2.0 * bufferMs, double(kEnoughMs))))
        return;
    PlayerTrace("TeleStream::Delayed pause sent to the server.");
    m_serverRunsOn = false;
    SendPause("pause", true);
}

// A closed stream plays what it played last.
void NetStream::PlayAgain()
{
    m_playback->SetBufferTime(bufferMs);
    m_playback->Play();
    m_mode = Mode::playing;
}

void NetStream::ForgetServer()
{
    // A new film starts without these; a leftover count of pauses would swallow its first
    // Pause.Notify.
    m_serverRunsOn = m_isServerResting = m_isSwitching = m_awaitsBegin = false;
    m_pausesSent = 0;
}

// The server goes on from the newest message that is here.
void NetStream::Transmit(bool isOn)
{
    const ScriptValue values[] = { ScriptValue::FromBoolean(m_playback->IsPaused()),
        m_player->values.MakeNumberValue(m_playback->NewestTime().Ms()) };
    SendCommand(isOn ? "startTransmit" : "stopTransmit", nullptr, values, 2);
    m_isServerResting = !isOn;
    m_playback->DiscardUntilBegin(true);
}

// The server has nothing to do, but may have to send more now, or less.
void NetStream::TellOfBufferSeek(const ScriptValue* arguments, int count, bool isForward)
{
    constexpr double kPlentyMs = 90000;
    SendCommand("seekRaw", nullptr, arguments, count);
    // A jump ahead can leave less than bufferMs, so the server is told to send again. Otherwise,
    // while playing, it may rest above the larger of three times bufferMs and 90000: 90000 for a
    // bufferMs of 10000, 120000 for 40000.
    if (isForward && BufferLength() < bufferMs && m_isRecorded && !m_isSwitching)
        Transmit(true);
    else if (!m_playback->IsPaused() && BufferLength() > std::max(3.0 * bufferMs, kPlentyMs))
        Transmit(false);
}

bool NetStream::SeekStream(const ScriptValue* arguments, int count)
{
    const ScriptValue offset = ArgumentAt(arguments, count, 0);
    if (m_mode == Mode::publishing || !offset.IsNumber())
        return false;
    const double ms = offset.GetNumber();
    // Negative numbers and NaN fail the comparison and give 0; the upper bound keeps the
    // conversion to int32_t defined.
    const int32_t time = ms > 0 ? int32_t(std::min(ms, 2147483647.0)) : 0;
    PlayerTrace("NetStream::seek %x %d", streamId, time);
    TellOfSeek(time);
    const StreamTime target { uint32_t(time) };
    // Compared before SeekInBuffer, which may move the position.
    const bool isForward = target >= m_playback->Position();
    // Within the buffer the server need not seek, so the stream raises the usual notices itself
    // and returns true to hold back the "seek" command.
    if (m_mode == Mode::playing && SeeksInBuffer() && m_playback->SeekInBuffer(target)) {
        m_playback->QueueStatus("NetStream.Seek.Notify", "Seeking " + std::to_string(time) + ";client-inBufferSeek");
        m_playback->QueueStatus("NetStream.Play.Start");
        TellOfBufferSeek(arguments, count, isForward);
        return true;
    }
    if (m_mode == Mode::idle) {
        PlayerTrace("NetStream::seek %x (Closed RTMP stream)", streamId);
        PlayAgain();
    }
    // The server has to send from the new place, so its rest is over; false lets CallServer send
    // the "seek" that brings the awaited begin.
    m_isServerResting = false;
    m_complete.reset(); // it will be told again
    m_playback->Restart(target);
    AwaitBegin();
    return false;
}

void NetStream::Publish(const ScriptValue* arguments, int count)
{
    const ScriptValue name = ArgumentAt(arguments, count, 0);
    if (m_mode == Mode::playing)
        CloseStream();
    // publish(false) ends the sending here, and the command still goes on to the server.
    if (name.IsBoolean() && !name.GetBoolean()) {
        m_playback->publisher->End();
        m_mode = Mode::idle;
        return;
    }
    m_mode = Mode::publishing;
    m_playback->publisher->BeginSending(bufferMs);
}

// --- What the server says

void NetStream::EndByServer()
{
    // An end that comes before the awaited begin belongs to what played earlier.
    if (!m_awaitsBegin)
        m_playback->EndOfStream();
}

void NetStream::OnStreamEvent(uint16_t event)
{
    switch (event) {
    case kStreamBegin:
        // The event carries no name. With several films asked for, OnStatus clears the list on
        // Play.Start and then calls here again.
        if (m_asked.size() > 1)
            break; // it may be one of the others, and the server is about to name it
        m_awaitsBegin = false;
        if (m_mode == Mode::playing && m_playback->BeginStream())
            m_complete.reset(); // it will be told again
        break;
    case kStreamEnd:
    case kStreamDry:
        EndByServer();
        break;
    case kStreamIsRecorded:
    case kStreamIsLive:
        m_isRecorded = event == kStreamIsRecorded;
        m_isLive = !m_isRecorded;
        m_playback->SetLive(!m_isRecorded);
        break;
    case kBufferEmpty:
    case kBufferReady:
        m_playback->ShowHeldPictures();
        break;
    default:
        break;
    }
}

// A page may go from film to film faster than the server's answers come.
bool NetStream::IsOfEarlierFilm(const CharString& code, const CharString& film) const
{
    // With A and B asked for, news of A is old, while news of B or of a name not in the list
    // passes.
    const auto asked = std::ranges::find(m_asked, film.Text());
    return (m_awaitsBegin && code.Equals("NetStream.Play.Stop"))
        || (asked != m_asked.end() && asked + 1 != m_asked.end());
}

void NetStream::OnStatus(const ScriptValue& info)
{
    if (!info.IsObject())
        return;
    const auto textOf = [&](const char* key) {
        CharString text;
        if (const ScriptValue member = m_connection ? m_connection->MemberOf(info, key) : ScriptValue();
            member.IsString())
            m_player->values.ToStringInto(member, text);
        return text;
    };
    const CharString code = textOf("code");
    const CharString film = textOf("details");
    if (IsOfEarlierFilm(code, film))
        return;
    // The stream has told of its own pauses.
    if (m_isRecorded && bufferMs) {
        if (code.Equals("NetStream.Unpause.Notify"))
            return;
        // After two pauses sent, the first two notices are dropped and a third would reach the
        // content.
        if (code.Equals("NetStream.Pause.Notify") && m_pausesSent > 0) {
            m_pausesSent--;
            return;
        }
    }
    if (code.Equals("NetStream.Play.Stop") && m_isRecorded)
        EndByServer();
    if (code.Equals("NetStream.Play.UnpublishNotify"))
        m_playback->PublisherHasLeft();
    if (code.Equals("NetStream.Play.PublishNotify"))
        m_playback->GoOn();
    // The list must be emptied before the begin is reported below, because OnStreamEvent ignores a
    // begin while more than one name is waiting.
    if (code.Equals("NetStream.Play.Start") || (!m_asked.empty() && film.Equals(m_asked.back().c_str())))
        m_asked.clear();
    // Some servers say no more than that, and where one can't seek, it goes on.
    if (m_awaitsBegin && (code.Equals("NetStream.Play.Start") || code.Equals("NetStream.Seek.Failed")))
        OnStreamEvent(kStreamBegin);
    if (code.Equals("NetStream.Play.Start") || code.Equals("NetStream.Play.Transition")) {
        m_name = film.Text();
        m_isSwitching = false;
    }
    // Raise can run script that publishes anew. A changed session shows that the bad name is no
    // longer the current one, and closing would then end the new attempt.
    const int session = m_playback->publisher->Session();
    Raise(info);
    // The content may have tried another name at once.
    if (code.Equals("NetStream.Publish.BadName") && session == m_playback->publisher->Session()) {
        SendCommand("closeStream", nullptr, nullptr, 0);
        CloseStream();
    }
}

bool NetStream::OnCommand(const char* name, const ScriptValue* arguments, int count, ScriptValue* result)
{
    if (peers.OnCommand(name, arguments, count))
        return true;
    // Names other than onStatus go to the content as data, except reserved ones, which are refused
    // with false.
    if (std::string_view(name) != "onStatus")
        return !IsReservedName(name) && DispatchData(name, arguments, count, result);
    OnStatus(ArgumentAt(arguments, count, 0));
    return true;
}

void NetStream::OnConnectionEnded()
{
    peers.Leave();
    CloseStream();
    m_playback->Connect(nullptr, 0);
    streamId = 0;
    // No answers will come for these names now, and old ones would make news from a later
    // connection look outdated.
    m_asked.clear();
}
