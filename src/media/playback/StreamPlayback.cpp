#include "media/playback/StreamPlayback.h"

#include "capture/voice/IncomingAudioPlayer.h"
#include "config/LogWrite.h"
#include "host/runtime/PlayerTrace.h"
#include "media/decode/StreamThreads.h"
#include "memory/AmfMarkers.h"
#include "memory/SerialStream.h"
#include "player/CorePlayer.h"
#include "player/FrameLoop.h"
#include "player/MediaActivity.h"
#include "rtmfp/RtmfpBridge.h"
#include "rtmp/NetConnectionIO.h"

#include <algorithm>
#include <cmath>

// --- Life

StreamPlayback::StreamPlayback(CorePlayer& player)
    : m_player(player)
    , m_heldMemory(player.collector)
{
    m_soundRecord.format = SoundFormat::kBest;
}

StreamPlayback::~StreamPlayback()
{
    constexpr uint32_t kLongestMs = 100000;
    Retire();
    m_worker.StopAndWait(kLongestMs);
}

void StreamPlayback::Retire()
{
    if (m_isRetired.exchange(true))
        return;
    LeaveServer();
    publisher->End();
    EndDecoding();
}

bool StreamPlayback::HasRetired() const
{
    return m_isRetired && !m_worker.IsRunning()
        && std::ranges::all_of(m_endedDecoders, [](const auto& decoder) { return decoder->HasStopped(); });
}

void StreamPlayback::NoteActivity()
{
    const bool isActive = m_isPlaying && !m_isPaused;
    if (isActive != std::exchange(m_isActive, isActive))
        m_player.activity.UpdateVideoPlaybackState(isActive);
}

void StreamPlayback::NoteHeldMemory()
{
    constexpr size_t kDecoder = 2 << 20; // with its threads, about
    m_heldMemory.Set(kDecoder + buffer.WaitingBytes());
}

// A decoder has two threads and much memory, and scripts may keep closed streams for long.
void StreamPlayback::EndDecoding()
{
    m_isPlaying = false;
    m_heldMemory.Set(0);
    NoteActivity();
    StopSound();
    std::shared_ptr<IncomingAudioPlayer> voice; // ends outside the lock
    const LockGuard feed(m_feedLock);
    voice.swap(m_voice);
    if (m_decoder) {
        m_decoder->RequestStop();
        m_endedDecoders.push_back(std::move(m_decoder));
    }
    m_wake.Set();
}

void StreamPlayback::LetDecoderRest()
{
    const LockGuard feed(m_feedLock);
    if (!m_decoder || !m_hasToldEnd || buffer.WaitingBytes() > 0 || (m_channel && !m_decoder->IsSoundDry()))
        return;
    StopSound(); // the mixer has only so many channels
    m_decoder->Rest();
}

void StreamPlayback::FreeDecoders()
{
    std::erase_if(m_endedDecoders, [](const auto& decoder) { return decoder->HasStopped(); });
}

void StreamPlayback::Connect(std::shared_ptr<NetConnectionIO> io, uint32_t streamId)
{
    if (io == m_io && streamId == m_streamId)
        return;
    if (m_io && m_streamId)
        m_io->inbox.SetReceiver(m_streamId, nullptr);
    publisher->Connect(io, streamId);
    m_io = std::move(io);
    m_streamId = streamId;
    if (m_io && m_streamId)
        m_io->inbox.SetReceiver(m_streamId, shared_from_this());
}

void StreamPlayback::LeaveServer()
{
    if (m_io && RtmfpBridge::IsPeerStream(m_streamId)) {
        m_io->Bridge()->DisconnectPeer(m_streamId);
    } else if (m_io && m_streamId) {
        SerialStream out;
        out.WriteByte(AmfMarker::kString);
        out.WriteString("deleteStream", SerialStream::kShortString);
        out.WriteByte(AmfMarker::kNumber);
        out.WriteDouble(0); // nobody waits for an answer
        out.WriteByte(AmfMarker::kNull);
        out.WriteByte(AmfMarker::kNumber);
        out.WriteDouble(m_streamId);
        m_io->commands.SendData(kCommandMessage, 0, out.Data(), uint32_t(out.Size()));
    }
    Connect(nullptr, 0);
}

// --- What comes in

void StreamPlayback::OnMedia(std::unique_ptr<TCMessage> message)
{
    statistics.NoteReceived(message->Type(), message->Length());
    if (m_isDiscarding || !m_isPlaying)
        return;
    if (IsVoice(*message))
        PlayVoice(std::move(message));
    else
        Put(DecoderPayload(std::move(message)));
}

bool StreamPlayback::IsVoice(const TCMessage& message) const
{
    if (!IsAudio(message) || m_bufferMs || !m_isLive)
        return false;
    if (message.Length() == 0)
        return m_hasVoice;
    return SoundCodec::Of(message.Payload()[0]).isSpeech;
}

void StreamPlayback::PlayVoice(DecoderPayload message)
{
    std::shared_ptr<IncomingAudioPlayer> voice;
    {
        const LockGuard feed(m_feedLock);
        voice = m_voice;
        m_hasVoice = m_isMuted = true;
        if (!m_startTime.load()) {
            m_hasSound = false;
            m_startTime = message->GetTimestamp();
        }
        NoteFed(PlayBuffer::kAudio, message->GetTimestamp());
    }
    statistics.NoteFed(false, message->Length(), message->GetTimestamp());
    if (message->Length() > 0)
        m_audioCodec = FirstByte(*message) & 0xf0;
    if (!m_isPaused && voice)
        voice->PlayMessage(std::move(message));
}

void StreamPlayback::Put(DecoderPayload message)
{
    constexpr uint32_t kLeastMs = 40;
    // A server that has no more sound for now lets what is there be played.
    const bool isPause = IsAudio(*message) && message->Length() == 0 && m_isLive;
    buffer.Put(std::move(message));
    m_wake.Set();
    if (!m_worker.IsRunning())
        m_player.frames.RequestImmediateTick(); // which starts it
    if (!m_isBuffering || !m_bufferMs)
        return;
    const uint32_t buffered = BufferedTime();
    if (isPause && buffered >= kLeastMs)
        m_isFullAtOnce = true;
    if (m_isFullAtOnce || buffered >= m_bufferMs)
        m_player.frames.RequestImmediateTick();
}

void StreamPlayback::EndOfStream()
{
    if (m_isEnded.exchange(true))
        return;
    m_isFlushPending = true;
    m_wake.Set();
}

// What waits in the queues still needs the pictures before it.
void StreamPlayback::PublisherHasLeft()
{
    const LockGuard feed(m_feedLock);
    if (m_decoder && buffer.IsEmpty(PlayBuffer::kVideo))
        m_decoder->LetGoWhenIdle();
}

void StreamPlayback::GoOn()
{
    const LockGuard feed(m_feedLock);
    m_isEnded = false;
    m_hasToldEnd = false;
}

// --- The worker: from the queues to the decoder

void StreamPlayback::RunWorker(void* self)
{
    constexpr uint32_t kPauseMs = 15; // until the decoder may have room
    constexpr uint32_t kIdleMs = 200; // what comes wakes it
    StreamPlayback& stream = *static_cast<StreamPlayback*>(self);
    stream.m_hasWorked = true;
    while (stream.m_isPlaying && !(stream.m_hasToldEnd && stream.buffer.WaitingBytes() == 0)) {
        stream.Feed();
        const bool isIdle = stream.buffer.IsEmpty(PlayBuffer::kAudio) && stream.buffer.IsEmpty(PlayBuffer::kVideo);
        stream.m_wake.Wait(isIdle ? kIdleMs : kPauseMs);
    }
}

bool StreamPlayback::HasToFeed()
{
    return (m_isEnded && !m_hasToldEnd) || buffer.WaitingBytes() > 0;
}

// In each tick: the last one may still be ending. Streams where nothing comes need none, and content may list
// thousands of them.
void StreamPlayback::StartWorker()
{
    if (m_worker.IsRunning() || !HasToFeed())
        return;
    m_hasWorked = false;
    if (RunningThreads() < StreamThreads::kMostForFeeding)
        m_worker.Start(RunWorker, this);
    if (!m_worker.IsRunning() && !m_hasWorked) // it may be done already
        GiveUp();
}

std::optional<StreamTime> StreamPlayback::LastFed() const
{
    return std::max(m_lastFed[PlayBuffer::kAudio].load(), m_lastFed[PlayBuffer::kVideo].load());
}

// Times that jump back are those of a publisher who has begun anew. What came before has no place among them.
void StreamPlayback::NoteFed(int kind, StreamTime time)
{
    const auto isAnew = [&](const std::atomic<std::optional<StreamTime>>& fed) {
        const std::optional<StreamTime> last = fed;
        return last && *last - time > kLeastJumpMs;
    };
    if (isAnew(m_lastFed[kind])) {
        if (isAnew(m_lastFed[1 - kind]))
            m_lastFed[1 - kind] = std::nullopt;
        m_newStart = time;
    }
    m_lastFed[kind] = time;
    m_isSoundFed = m_isSoundFed || kind == PlayBuffer::kAudio;
}

bool StreamPlayback::HasReachedLastFed() const
{
    const std::optional<StreamTime> fed = LastFed();
    return !fed || m_position.load() >= *fed;
}

// The stream begins with its first message. Where that is a picture, silence comes before
// the sound.
bool StreamPlayback::ChooseStart()
{
    const DecoderPayload audio = m_isMuted ? nullptr : buffer.Peek(PlayBuffer::kAudio);
    const DecoderPayload video = buffer.Peek(PlayBuffer::kVideo);
    if (audio) {
        const bool isPictureFirst = video && video->GetTimestamp() < audio->GetTimestamp();
        if (isPictureFirst) {
            const auto silence = std::make_shared<TCMessage>(0);
            silence->header.type = kAudioMessage;
            silence->SetTimestamp(video->GetTimestamp());
            m_decoder->Push(silence);
        }
        m_hasSound = true;
        m_startTime = (isPictureFirst ? video : audio)->GetTimestamp();
        return true;
    }
    const DecoderPayload first = video ? video : buffer.Peek(PlayBuffer::kData);
    if (!first || (m_bufferMs && m_isBuffering && !m_isEnded))
        return false;
    m_hasSound = false;
    m_startTime = first->GetTimestamp();
    return true;
}

void StreamPlayback::Feed()
{
    const LockGuard feed(m_feedLock);
    const LockGuard queues(buffer.lock);
    if (!m_isPlaying || !m_decoder)
        return;
    if (!m_startTime.load()) {
        if (!ChooseStart())
            return;
        PlayerTrace("ResetTimeOffset=%u", m_startTime.load()->Ms());
    }
    for (const int kind : { PlayBuffer::kAudio, PlayBuffer::kVideo }) {
        const bool isVideo = kind == PlayBuffer::kVideo;
        while (const DecoderPayload message = buffer.Peek(kind)) {
            if ((isVideo || !m_isMuted) && !m_decoder->Push(message))
                break;
            buffer.Pop(kind);
            NoteFed(kind, message->GetTimestamp());
            statistics.NoteFed(isVideo, message->Length(), message->GetTimestamp());
            if (message->Length() > 0)
                (isVideo ? m_videoCodec : m_audioCodec) = isVideo ? VideoCodecOf(*message) : FirstByte(*message) & 0xf0;
        }
    }
    const bool isEmpty = buffer.IsEmpty(PlayBuffer::kAudio) && buffer.IsEmpty(PlayBuffer::kVideo);
    if (m_isEnded && isEmpty && !m_hasToldEnd) {
        m_hasToldEnd = true;
        m_decoder->EndOfStream();
    }
}

uint32_t StreamPlayback::BufferedTime(bool withPosition)
{
    const LockGuard guard(buffer.lock);
    StreamTime oldest, newest;
    bool isThere = buffer.GetRange(oldest, newest);
    const std::optional<StreamTime> fed = LastFed();
    if (withPosition && fed) {
        const std::optional<StreamTime> start = m_isClockReset ? m_startTime.load() : std::nullopt;
        const StreamTime position = start.value_or(m_position);
        newest = isThere ? std::max(newest, *fed) : *fed;
        oldest = isThere ? std::min(oldest, position) : position;
        isThere |= newest > oldest;
    }
    return !isThere || newest < oldest ? 0 : std::max(uint32_t(newest - oldest), 1u);
}

uint32_t StreamPlayback::QueueLength(int kind)
{
    const LockGuard guard(buffer.lock);
    const std::optional<StreamTime> fed = kind < PlayBuffer::kData ? m_lastFed[kind].load() : std::nullopt;
    return buffer.Span(kind) + uint32_t(fed ? std::max(*fed - m_position, 0) : 0);
}

bool StreamPlayback::IsOver()
{
    if (!m_isEnded || !buffer.IsEmpty(PlayBuffer::kData))
        return false;
    return BufferedTime() == 0;
}

// Of what waits, before the worker has chosen.
std::optional<StreamTime> StreamPlayback::BeginsAt()
{
    std::optional<StreamTime> time = m_startTime;
    for (const int kind : { PlayBuffer::kAudio, PlayBuffer::kVideo }) {
        const DecoderPayload first = m_startTime.load() ? nullptr : buffer.Peek(kind);
        if (first)
            time = std::min(time.value_or(first->GetTimestamp()), first->GetTimestamp());
    }
    return time;
}

DecoderPayload StreamPlayback::TakeData()
{
    const LockGuard guard(buffer.lock);
    const DecoderPayload next = buffer.Peek(PlayBuffer::kData);
    if (!next)
        return nullptr;
    // With no sound or picture ahead there is nothing to wait for.
    const bool isAlone = buffer.IsEmpty(PlayBuffer::kAudio) && buffer.IsEmpty(PlayBuffer::kVideo)
        && (LastFed() ? HasReachedLastFed() : bool(m_isEnded));
    const std::optional<StreamTime> reached = m_isClockReset ? BeginsAt() : std::optional(m_position.load());
    const bool isDue = (reached && next->GetTimestamp() <= *reached) || !m_bufferMs || isAlone;
    return isDue ? buffer.Pop(PlayBuffer::kData) : nullptr;
}

// --- Commands

void StreamPlayback::Play()
{
    if (m_isRetired)
        return;
    if (!m_decoder) {
        const LockGuard feed(m_feedLock);
        m_decoder = std::make_unique<AsyncAVDecoder>(&m_player);
        m_decoder->SetDeblocking(m_deblocking);
        m_voice = std::make_shared<IncomingAudioPlayer>(m_player);
    }
    Restart();
    m_isPaused = false;
    m_isDiscarding = m_keepsBuffer = false;
    m_hasVoice = m_isMuted = false;
    m_audioCodec = m_videoCodec = kNoCodec;
    m_position = StreamTime();
    statistics.Clear();
    SetBufferTime(m_bufferMs);
    m_hasPlayed = true;
    m_isPlaying = true;
    m_hasGivenUp = false;
    NoteHeldMemory();
    NoteActivity();
}

void StreamPlayback::Stop()
{
    EndDecoding();
    Restart();
    m_position = StreamTime();
    m_pending.clear();
}

static const char* NameOf(VideoCodecId codec)
{
    switch (codec) {
    case kSorensonVideo:
        return "sorenson";
    case kScreenVideo:
        return "homebrew";
    case kVp6Video:
        return "vp6";
    case kAvcVideo:
        return "h264";
    case kVp6AlphaVideo:
    case kScreenVideo2:
        break;
    }
    return "???";
}

void StreamPlayback::WriteSummary(const std::string& url)
{
    constexpr int kBytesToKilobits = 128;
    const double shownRate = statistics.MeanShownRate();
    if (!IsLogKindWritten(LogKind::video) || !m_decoder || shownRate == 0)
        return;
    const auto round = [](double value) { return std::floor((value + 0.005) * 100) / 100; };
    std::string line = "encodedFPS=" + std::to_string(round(statistics.EncodedFrameRate())) + ",renderingFPS="
        + std::to_string(round(shownRate)) + ",droppedFrames=" + std::to_string(m_decoder->DroppedFrames())
        + ",codec=" + NameOf(VideoCodecId(m_videoCodec.load()));
    const struct {
        const char* name;
        double bytesPerSecond;
    } rates[] = { { ",encodedVideoBitrate=", statistics.AverageContentRate(true) },
        { ",renderingVideoBitrate=", statistics.ShownVideoRate() },
        { ",encodedAudioBitrate=", statistics.AverageContentRate(false) } };
    for (const auto& rate : rates) {
        if (const int kilobits = int(rate.bytesPerSecond / kBytesToKilobits))
            line += rate.name + std::to_string(kilobits) + "k";
    }
    line += ",hardwareAccel=no" + (url.empty() ? "" : ",url=" + url);
    LogWrite(LogKind::video, line.c_str());
    PlayerTrace("%s", line.c_str());
}

void StreamPlayback::Restart(std::optional<StreamTime> seekTime)
{
    StopSound();
    const LockGuard feed(m_feedLock);
    buffer.Clear();
    if (m_decoder)
        m_decoder->Seek({});
    ForgetFed();
    m_hasToldEnd = false;
    m_isEnded = false;
    m_isFlushPending = false;
    m_isBuffering = true;
    m_isFullAtOnce = false;
    m_isEmptyPending = m_isFullPending = false;
    m_wasFull = false;
    if (!m_seekTarget)
        m_positionBefore = m_position;
    m_seekTarget = seekTime;
    m_isStepping = false;
    m_showsFirst = true;
    m_startTime = std::nullopt;
    m_isClockReset = true;
    if (seekTime)
        m_position = *seekTime;
}

void StreamPlayback::GiveUpSeek()
{
    if (m_seekTarget)
        m_position = m_positionBefore;
    m_seekTarget.reset();
}

bool StreamPlayback::SeekInBuffer(StreamTime time)
{
    {
        const LockGuard feed(m_feedLock);
        if (!m_bufferMs || !m_decoder || !buffer.SeekTo(time))
            return false;
        StopSound();
        m_decoder->Seek(time);
        ForgetFed();
        m_hasToldEnd = false;
        m_seekTarget = time;
        m_isStepping = false;
        m_showsFirst = true;
        m_position = time;
        m_startTime = time;
        m_hasSound = !buffer.IsEmpty(PlayBuffer::kAudio) && !m_isMuted;
        m_isClockReset = true;
    }
    m_wake.Set();
    return true;
}

std::optional<StreamTime> StreamPlayback::Step(int frames)
{
    const int kind = m_videoCodec == kNoCodec ? PlayBuffer::kAudio : PlayBuffer::kVideo;
    const StreamTime from = m_picture.buffer ? m_picture.timestamp : m_position.load();
    const std::optional<StreamTime> target = buffer.FindStep(from, frames, kind);
    if (!target || !SeekInBuffer(*target))
        return std::nullopt;
    m_isStepping = true;
    return target;
}

void StreamPlayback::SetPaused(bool isPaused)
{
    if (isPaused == m_isPaused.exchange(isPaused))
        return;
    statistics.NotePause(isPaused);
    NoteActivity();
    if (isPaused && !m_isClockReset) {
        UpdatePosition();
        ResetClock(m_position);
    }
}

void StreamPlayback::SetBufferTime(uint32_t ms)
{
    // Some of what waits is decoded ahead; all else could still be dropped.
    constexpr uint32_t kKept = 350;
    constexpr uint32_t kMost = 2000;
    constexpr uint32_t kLeast = 100;
    m_bufferMs = ms;
    if (ms && m_hasVoice.exchange(false)) // what comes now goes to the mixer
        m_isMuted = false;
    buffer.SetDirect(ms == 0);
    if (m_decoder)
        m_decoder->SetQueueLimit(ms == 0 ? 0 : std::max(std::min(ms - kKept, kMost), kLeast));
}

void StreamPlayback::SetDeblocking(int level)
{
    m_deblocking = level;
    if (m_decoder)
        m_decoder->SetDeblocking(level);
}

void StreamPlayback::DiscardUntilBegin(bool keepsBuffer)
{
    m_keepsBuffer = keepsBuffer;
    m_isDiscarding = true;
}

void StreamPlayback::BeginStream()
{
    const std::optional<StreamTime> seekTarget = m_seekTarget;
    if (std::exchange(m_keepsBuffer, false)) {
        buffer.ExpectRepetition();
        GoOn();
    } else {
        Restart(seekTarget);
    }
    m_isDiscarding = false;
}

StreamTime StreamPlayback::NewestTime()
{
    for (const int kind : { PlayBuffer::kVideo, PlayBuffer::kAudio }) {
        if (const DecoderPayload last = buffer.PeekLast(kind))
            return last->GetTimestamp();
    }
    return m_position;
}

// Pictures come in another order than they are seen in, so some may wait for those behind them.
void StreamPlayback::ShowHeldPictures()
{
    static constexpr uint8_t kEnd[] = { kKeyFrame << 4 | kAvcVideo, kAvcEnd, 0, 0, 0, 0 };
    const DecoderPayload last = buffer.PeekLast(PlayBuffer::kVideo);
    if (!m_isPlaying || m_videoCodec != kAvcVideo || !last)
        return;
    const auto end = std::make_shared<TCMessage>(uint32_t(sizeof kEnd));
    end->Append(kEnd, sizeof kEnd);
    end->header.type = kVideoMessage;
    end->SetTimestamp(last->GetTimestamp());
    Put(end);
}

StreamTime StreamPlayback::BeginSwitch()
{
    constexpr int32_t kLeadMs = 3000;
    const LockGuard feed(m_feedLock);
    const LockGuard queues(buffer.lock);
    buffer.ExpectSwitch();
    const StreamTime reached = std::max(LastFed().value_or(m_position), m_position.load());
    return std::clamp(NewestTime(), reached, reached + kLeadMs);
}

void StreamPlayback::QueueStatus(const char* code, std::string description)
{
    m_pending.push_back({ code, "status", std::move(description) });
}
