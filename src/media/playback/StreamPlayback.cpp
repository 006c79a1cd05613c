#include "media/playback/StreamPlayback.h"

#include "capture/sound/AudioMixer.h"
#include "capture/voice/IncomingAudioPlayer.h"
#include "config/CoreGlobals.h"
#include "config/LogWrite.h"
#include "host/runtime/PlayerTrace.h"
#include "memory/MemoryHooks.h"
#include "memory/SerialStream.h"
#include "player/CorePlayer.h"
#include "rtmfp/RtmfpBridge.h"
#include "rtmp/NetConnectionIO.h"

#include <algorithm>
#include <cmath>

static constexpr int kRate = 44100;

static uint32_t ClockMs()
{
    return uint32_t(memoryHooks.clockMs());
}

static int32_t TimeOf(const TCMessage& message)
{
    return int32_t(message.GetTimestamp());
}

// Where the mixer gets the sound of a stream. It dies with its channel.
class StreamSoundSource final : public SoundDecoder, public SoundStreamHooks {
public:
    StreamSoundSource(CorePlayer* player, StreamPlayback& stream)
        : SoundDecoder(player)
        , m_stream(stream)
    {
    }

    int Decode(void* output, int count) override
    {
        return output ? m_stream.FetchSound(static_cast<int16_t*>(output), count) : 0;
    }
    bool NextBlock(MixerChannel&, SoundBlock& block) override
    {
        constexpr int kEndless = 0x100000;
        block.samples = kEndless;
        return !m_stream.m_isSoundDry.exchange(false);
    }
    int GetCatchUpDivisor() override { return m_stream.m_catchUpDivisor; }

protected:
    int Setup(SoundRecord*, bool) override { return 0; }

private:
    StreamPlayback& m_stream;
};

// --- Life

StreamPlayback::StreamPlayback(CorePlayer& player)
    : m_player(player)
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
    m_isPlaying = false;
    StopSound();
    {
        std::shared_ptr<IncomingAudioPlayer> ended; // outside the lock
        const LockGuard feed(m_feedLock);
        ended.swap(m_voice);
    }
    if (m_decoder)
        m_decoder->RequestStop();
    m_wake.Set();
}

bool StreamPlayback::HasRetired() const
{
    return m_isRetired && !m_worker.IsRunning() && (!m_decoder || m_decoder->HasStopped());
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
    constexpr int kCommand = 20;
    if (m_io && RtmfpBridge::IsPeerStream(m_streamId)) {
        m_io->Bridge()->DisconnectPeer(m_streamId);
    } else if (m_io && m_streamId) {
        SerialStream out;
        out.WriteByte(2);
        out.WriteString("deleteStream", SerialStream::kShortString);
        out.WriteByte(0);
        out.WriteDouble(0); // nobody waits for an answer
        out.WriteByte(5);
        out.WriteByte(0);
        out.WriteDouble(m_streamId);
        m_io->commands.SendData(kCommand, 0, out.Data(), uint32_t(out.Size()));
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
    switch (SoundFormat(message.Payload()[0]).key) {
    case SoundFormat::kNelly16:
    case SoundFormat::kNelly8:
    case SoundFormat::kNelly:
    case SoundFormat::kALaw:
    case SoundFormat::kMuLaw:
    case SoundFormat::kSpeex:
        return true;
    default:
        return false;
    }
}

void StreamPlayback::PlayVoice(DecoderPayload message)
{
    std::shared_ptr<IncomingAudioPlayer> voice;
    {
        const LockGuard feed(m_feedLock);
        voice = m_voice;
        m_hasVoice = m_isMuted = true;
        if (m_startTime == kUnknown) {
            m_hasSound = false;
            m_startTime = TimeOf(*message);
        }
        m_lastFed[PlayBuffer::kAudio] = TimeOf(*message);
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
    if (!m_isBuffering || !m_bufferMs)
        return;
    const uint32_t buffered = BufferedTime();
    if (isPause && buffered >= kLeastMs)
        m_isFullAtOnce = true;
    if (m_isFullAtOnce || buffered >= m_bufferMs)
        m_player.RequestImmediateTick();
}

void StreamPlayback::EndOfStream()
{
    if (m_isEnded.exchange(true))
        return;
    m_isFlushPending = true;
    m_wake.Set();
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
    constexpr uint32_t kPauseMs = 15;
    StreamPlayback& stream = *static_cast<StreamPlayback*>(self);
    while (!stream.m_isRetired) {
        stream.Feed();
        stream.m_wake.Wait(kPauseMs);
    }
}

int32_t StreamPlayback::LastFed() const
{
    return std::max<int32_t>(m_lastFed[PlayBuffer::kAudio], m_lastFed[PlayBuffer::kVideo]);
}

// The stream begins with its first message. Where that is a picture, silence comes before
// the sound.
bool StreamPlayback::ChooseStart()
{
    const DecoderPayload audio = m_isMuted ? nullptr : buffer.Peek(PlayBuffer::kAudio);
    const DecoderPayload video = buffer.Peek(PlayBuffer::kVideo);
    if (audio) {
        const bool isPictureFirst = video && TimeOf(*video) < TimeOf(*audio);
        if (isPictureFirst) {
            const auto silence = std::make_shared<TCMessage>(0);
            silence->header.type = 8;
            silence->SetTimestamp(video->GetTimestamp());
            m_decoder->Push(silence);
        }
        m_hasSound = true;
        m_startTime = TimeOf(isPictureFirst ? *video : *audio);
        return true;
    }
    const DecoderPayload first = video ? video : buffer.Peek(PlayBuffer::kData);
    if (!first || (m_bufferMs && m_isBuffering && !m_isEnded))
        return false;
    m_hasSound = false;
    m_startTime = TimeOf(*first);
    return true;
}

void StreamPlayback::Feed()
{
    const LockGuard feed(m_feedLock);
    const LockGuard queues(buffer.lock);
    if (!m_isPlaying || !m_decoder || (m_startTime == kUnknown && !ChooseStart()))
        return;
    for (const int kind : { PlayBuffer::kAudio, PlayBuffer::kVideo }) {
        const bool isVideo = kind == PlayBuffer::kVideo;
        while (const DecoderPayload message = buffer.Peek(kind)) {
            if ((isVideo || !m_isMuted) && !m_decoder->Push(message))
                break;
            buffer.Pop(kind);
            m_lastFed[kind] = TimeOf(*message);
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
    int32_t oldest = 0;
    int32_t newest = 0;
    bool isThere = buffer.GetRange(oldest, newest);
    const int32_t fed = LastFed();
    if (withPosition && fed != kUnknown) {
        const int32_t position = m_isClockReset && m_startTime != kUnknown ? m_startTime : m_position;
        newest = isThere ? std::max(newest, fed) : fed;
        oldest = isThere ? std::min(oldest, position) : position;
        isThere |= newest > oldest;
    }
    return !isThere || newest < oldest ? 0 : std::max(uint32_t(newest) - uint32_t(oldest), 1u);
}

uint32_t StreamPlayback::QueueLength(int kind)
{
    const LockGuard guard(buffer.lock);
    const int32_t ahead = kind < PlayBuffer::kData ? m_lastFed[kind] - m_position : 0;
    return buffer.Span(kind) + uint32_t(std::max(ahead, 0));
}

bool StreamPlayback::IsOver()
{
    if (!m_isEnded || !buffer.IsEmpty(PlayBuffer::kData))
        return false;
    return BufferedTime() == 0;
}

DecoderPayload StreamPlayback::TakeData()
{
    const LockGuard guard(buffer.lock);
    const DecoderPayload next = buffer.Peek(PlayBuffer::kData);
    if (!next)
        return nullptr;
    // With no sound or picture ahead there is nothing to wait for.
    const bool isAlone = buffer.IsEmpty(PlayBuffer::kAudio) && buffer.IsEmpty(PlayBuffer::kVideo)
        && (LastFed() == kUnknown ? bool(m_isEnded) : m_position >= LastFed());
    const bool isDue = TimeOf(*next) <= m_position || !m_bufferMs || isAlone;
    return isDue ? buffer.Pop(PlayBuffer::kData) : nullptr;
}

// --- Commands

void StreamPlayback::Play()
{
    if (m_isRetired)
        return;
    if (!m_decoder) {
        m_decoder = std::make_unique<AsyncAVDecoder>(&m_player);
        m_voice = std::make_shared<IncomingAudioPlayer>(m_player);
        m_worker.Start(RunWorker, this);
    }
    Restart(kUnknown);
    m_isPaused = false;
    m_isDiscarding = false;
    m_hasVoice = m_isMuted = false;
    m_audioCodec = m_videoCodec = kNoCodec;
    m_position = 0;
    statistics.Clear();
    SetBufferTime(m_bufferMs);
    m_isPlaying = true;
}

void StreamPlayback::Stop()
{
    m_isPlaying = false;
    StopSound();
    if (m_voice)
        m_voice->Stop();
    if (m_decoder)
        Restart(kUnknown);
    m_position = 0;
    m_pending.clear();
}

void StreamPlayback::WriteSummary(const std::string& url)
{
    static constexpr struct {
        int codec;
        const char* name;
    } kCodecs[]
        = { { kSorensonVideo, "sorenson" }, { kAvcVideo, "h264" }, { kScreenVideo, "homebrew" }, { kVp6Video, "vp6" } };
    constexpr int kBytesToKilobits = 128;
    const double shownRate = statistics.MeanShownRate();
    if (!IsLogKindWritten(LogKind::video) || !m_decoder || shownRate == 0)
        return;
    const auto round = [](double value) { return std::floor((value + 0.005) * 100) / 100; };
    const auto* const codec = std::ranges::find(kCodecs, m_videoCodec.load(), &std::decay_t<decltype(*kCodecs)>::codec);
    std::string line = "encodedFPS=" + std::to_string(round(statistics.EncodedFrameRate())) + ",renderingFPS="
        + std::to_string(round(shownRate)) + ",droppedFrames=" + std::to_string(m_decoder->DroppedFrames())
        + ",codec=" + (codec == std::end(kCodecs) ? "???" : codec->name);
    for (const bool isVideo : { true, false }) {
        const int kilobits = int(statistics.AverageContentRate(isVideo) / kBytesToKilobits);
        if (kilobits)
            line += (isVideo ? ",encodedVideoBitrate=" : ",encodedAudioBitrate=") + std::to_string(kilobits) + "k";
    }
    line += ",hardwareAccel=no" + (url.empty() ? "" : ",url=" + url);
    LogWrite(LogKind::video, line.c_str());
    PlayerTrace("%s", line.c_str());
}

void StreamPlayback::Restart(int32_t seekTime)
{
    StopSound();
    const LockGuard feed(m_feedLock);
    buffer.Clear();
    if (m_decoder)
        m_decoder->Seek(INT32_MIN);
    m_lastFed[0] = m_lastFed[1] = kUnknown;
    m_hasToldEnd = false;
    m_isEnded = false;
    m_isFlushPending = false;
    m_isBuffering = true;
    m_isFullAtOnce = false;
    m_isEmptyPending = m_isFullPending = false;
    m_wasFull = false;
    m_seekTarget = seekTime;
    m_isStepping = false;
    m_showsFirst = true;
    m_startTime = kUnknown;
    m_isClockReset = true;
    if (seekTime != kUnknown)
        m_position = seekTime;
}

bool StreamPlayback::SeekInBuffer(int32_t ms)
{
    {
        const LockGuard feed(m_feedLock);
        if (!m_bufferMs || !m_decoder || !buffer.SeekTo(ms))
            return false;
        StopSound();
        m_decoder->Seek(ms);
        m_lastFed[0] = m_lastFed[1] = kUnknown;
        m_hasToldEnd = false;
        m_seekTarget = ms;
        m_isStepping = false;
        m_showsFirst = true;
        m_position = ms;
        m_startTime = ms;
        m_hasSound = !buffer.IsEmpty(PlayBuffer::kAudio) && !m_isMuted;
        m_isClockReset = true;
    }
    m_wake.Set();
    return true;
}

bool StreamPlayback::Step(int frames)
{
    const int kind = m_videoCodec == kNoCodec ? PlayBuffer::kAudio : PlayBuffer::kVideo;
    const int32_t from = m_picture.buffer ? m_picture.timestamp : int32_t(m_position);
    const int32_t target = frames ? buffer.FindStep(from, frames, kind) : kUnknown;
    if (target == kUnknown || !SeekInBuffer(target))
        return false;
    m_isStepping = true;
    return true;
}

void StreamPlayback::SetPaused(bool isPaused)
{
    if (isPaused == m_isPaused.exchange(isPaused))
        return;
    statistics.NotePause(isPaused);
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
    if (m_decoder)
        m_decoder->SetDeblocking(level);
}

void StreamPlayback::BeginStream()
{
    const int32_t seekTarget = m_seekTarget;
    Restart(seekTarget);
    m_isDiscarding = false;
}

int32_t StreamPlayback::BeginSwitch()
{
    constexpr int32_t kLeadMs = 3000;
    const LockGuard feed(m_feedLock);
    const LockGuard queues(buffer.lock);
    buffer.ExpectSwitch();
    const int32_t reached = std::max<int32_t>(LastFed(), m_position);
    int32_t oldest = 0;
    int32_t newest = reached;
    buffer.GetRange(oldest, newest);
    return std::clamp(newest, reached, reached + kLeadMs);
}

void StreamPlayback::QueueStatus(const char* code, std::string description)
{
    m_pending.push_back({ code, "status", std::move(description) });
}

// --- The clock

void StreamPlayback::ResetClock(int32_t start)
{
    StopSound();
    m_startTime = start;
    m_isClockReset = true;
}

void StreamPlayback::StopSound()
{
    {
        const LockGuard guard(m_soundLock);
        m_isSoundOn = false;
    }
    if (!m_channel)
        return;
    m_channel->Stop();
    std::exchange(m_channel, nullptr)->Release();
}

void StreamPlayback::SetSoundTransform(const SoundTransform& transform)
{
    m_hasTransform = true;
    m_transform = transform;
    if (m_channel)
        m_channel->SetSoundTransform(transform);
}

void StreamPlayback::StartClock(const SoundPlace& place)
{
    if (!m_isClockReset || m_startTime == kUnknown)
        return;
    const int32_t start = m_startTime;
    m_position = start;
    if (m_isPaused || (m_bufferMs && m_isBuffering))
        return;
    {
        const LockGuard guard(m_soundLock);
        m_clockOffset = start;
        m_fetched = 0;
        m_isSoundOn = m_hasSound;
        m_isSoundDry = false;
    }
    m_clockStart = m_lastClockTime = ClockMs();
    m_lastClock = start;
    m_isClockReset = false;
    AudioMixer* const mixer = m_player.globals->GetSoundOutputDevice();
    if (!m_hasSound)
        return;
    MixerChannel* const channel = new MixerChannel(&m_player, place.context);
    channel->links.displayObject = place.node;
    auto* const source = new StreamSoundSource(&m_player, *this);
    channel->sound = &m_soundRecord;
    channel->decoder.Reset(source);
    channel->stream = source;
    channel->fadeInPending = false;
    if (m_hasTransform)
        channel->SetSoundTransform(m_transform);
    if (mixer && mixer->AddChannel(channel, m_player.GetSwfVersion())) {
        m_channel = channel;
        return;
    }
    // The pictures go on without sound.
    channel->Release();
    m_isMuted = true;
    m_hasSound = false;
}

// On the mixer's thread, under its lock.
int StreamPlayback::FetchSound(int16_t* out, int frames)
{
    constexpr int64_t kMostDrift = 50;
    const LockGuard guard(m_soundLock);
    if (!m_isSoundOn)
        return 0;
    int32_t timestamp = 0;
    const int made = m_decoder->FetchAudio(out, frames, timestamp);
    if (made == 0) {
        m_isSoundDry = true;
        return 0;
    }
    const int64_t drift = int64_t(m_fetched * 1000 / kRate) + m_clockOffset - timestamp;
    if (drift > kMostDrift || drift < -kMostDrift)
        m_clockOffset -= int32_t(drift);
    m_fetched += uint64_t(made);
    return made;
}

// What is heard and seen now, in ms.
int32_t StreamPlayback::ReadClock()
{
    if (m_isClockReset || m_isPaused)
        return m_position;
    const uint32_t now = ClockMs();
    int32_t time;
    if (m_channel) {
        const int64_t played = m_channel->SamplesPlayed() * 1000 / kRate;
        const LockGuard guard(m_soundLock);
        time = int32_t(played + m_clockOffset);
        if (m_isEnded && m_isSoundDry) // the pictures may last longer
            time = std::max(time, int32_t(m_lastClock + int32_t(now - m_lastClockTime)));
    } else {
        time = m_clockOffset + int32_t(now - m_clockStart);
    }
    m_lastClock = time;
    m_lastClockTime = now;
    return time;
}

void StreamPlayback::UpdatePosition()
{
    const int32_t fed = LastFed();
    const int32_t time = ReadClock();
    m_position = std::max<int32_t>(m_position, fed == kUnknown ? time : std::min(time, fed));
}

// A live stream whose buffer holds more than it should plays a little faster.
void StreamPlayback::CatchUp()
{
    constexpr uint32_t kMostDirectMs = 300;
    const uint32_t most = m_bufferMs ? m_mostBufferMs : kMostDirectMs;
    const uint32_t buffered = m_isLive && most ? BufferedTime() : 0;
    int divisor = 0;
    if (buffered > most) {
        const uint32_t band = most > m_bufferMs ? most - m_bufferMs : 0;
        const uint32_t excess = buffered - most;
        divisor = excess > 2 * band ? 16 : excess > band ? 32 : 64;
    }
    if (m_channel) {
        if (divisor)
            m_channel->EnableShifter();
        m_catchUpDivisor = divisor;
    } else if (divisor && ClockMs() - m_lastCatchUp >= uint32_t(divisor)) {
        const LockGuard guard(m_soundLock);
        m_clockOffset++;
        m_lastCatchUp = ClockMs();
    }
}

// --- Buffering

void StreamPlayback::CheckBufferFull()
{
    if (!m_isBuffering || !(m_isEnded || m_isFullAtOnce || BufferedTime() >= std::max<uint32_t>(m_bufferMs, 1)))
        return;
    m_isBuffering = false;
    m_isFullAtOnce = false;
    m_isFullPending = true;
    m_fullTime = ClockMs();
}

void StreamPlayback::StartBuffering()
{
    m_isBuffering = true;
    if (m_wasFull) {
        m_isEmptyPending = true;
        m_emptyTime = ClockMs();
    }
    ResetClock(m_position);
}

// The device is some buffers behind the mixer.
bool StreamPlayback::HasPlayedAll()
{
    const int64_t played = m_channel->SamplesPlayed();
    const LockGuard guard(m_soundLock);
    return played >= int64_t(m_fetched);
}

void StreamPlayback::CheckStarved()
{
    constexpr uint32_t kAlmostNothing = 200;
    constexpr uint32_t kPicturesGoOn = 1000;
    if (m_isClockReset || m_isPaused || m_isEnded || (!m_bufferMs && !m_channel))
        return;
    const bool isDry = m_channel ? m_isSoundDry && m_decoder->IsSoundDry() && HasPlayedAll()
                                 : m_position >= LastFed() && buffer.IsEmpty(PlayBuffer::kVideo);
    if (!isDry)
        return;
    const uint32_t buffered = BufferedTime();
    if (m_bufferMs && buffered < kAlmostNothing) {
        StartBuffering();
    } else if (!m_bufferMs || (m_channel && buffered >= kPicturesGoOn && buffer.IsEmpty(PlayBuffer::kAudio))) {
        // The pictures go on without sound until there is more.
        const LockGuard feed(m_feedLock);
        m_hasSound = false;
        m_lastFed[PlayBuffer::kAudio] = kUnknown;
        ResetClock(m_position);
    }
}

// --- Each tick

bool StreamPlayback::ShowFrame()
{
    if ((m_isPaused || m_isClockReset) && !m_showsFirst)
        return false;
    const bool isNewest = !m_bufferMs && !m_channel && !m_isPaused;
    DecodedFrame frame;
    if (!m_decoder->GetFrame(isNewest ? AsyncAVDecoder::kNewest : ReadClock(), m_showsFirst, frame))
        return false;
    m_picture = std::move(frame);
    m_showsFirst = false;
    statistics.NoteFrameShown();
    return true;
}

bool StreamPlayback::Tick(const SoundPlace& place, std::vector<StreamStatus>& statuses)
{
    if (!m_isPlaying)
        return false;
    if (m_decoder->HasFailed()) {
        Stop();
        statuses.push_back({ "NetStream.Play.Failed" });
        statuses.push_back({ "NetStream.Play.Stop" });
        return false;
    }
    m_voice->Service(place.node, m_hasTransform ? &m_transform : nullptr);
    if (m_hasVoice && m_hasSound) { // until now the mixer had it
        m_hasSound = false;
        ResetClock(m_position);
    }
    UpdatePosition();
    if (m_channel && !m_channel->IsListed()) { // somebody stopped all sounds: the pictures go on
        ResetClock(m_position);
        m_isMuted = true;
        m_hasSound = false;
    }
    CheckBufferFull();
    CheckStarved();
    // Sound has come to what had none.
    if (!m_hasSound && !m_isMuted && !m_isClockReset && m_lastFed[PlayBuffer::kAudio] != kUnknown) {
        ResetClock(m_position);
        m_hasSound = true;
    }
    StartClock(place);
    CatchUp();
    const bool isNew = ShowFrame();
    PumpStatus(statuses);
    const int32_t reached = isNew ? std::max<int32_t>(m_position, m_picture.timestamp) : int32_t(m_position);
    if (m_seekTarget != kUnknown && m_startTime != kUnknown && reached >= m_seekTarget) {
        statuses.push_back({ m_isStepping ? "NetStream.Step.Complete" : "NetStream.Seek.Complete", "status",
            m_isStepping ? "Step Complete" : "Seek Complete " + std::to_string(m_seekTarget) });
        m_seekTarget = kUnknown;
        m_isStepping = false;
    }
    return isNew;
}

void StreamPlayback::PumpStatus(std::vector<StreamStatus>& statuses)
{
    constexpr uint32_t kIntervalMs = 100;
    const uint32_t now = ClockMs();
    if (!m_bufferMs || now - m_lastPump < kIntervalMs)
        return;
    m_lastPump = now;
    std::ranges::move(m_pending, std::back_inserter(statuses));
    m_pending.clear();
    const bool isEmptyFirst = m_isEmptyPending && int32_t(m_emptyTime - m_fullTime) < 0;
    if (m_isEmptyPending && isEmptyFirst)
        statuses.push_back({ "NetStream.Buffer.Empty" });
    if (m_isFullPending)
        statuses.push_back({ "NetStream.Buffer.Full" });
    if (m_isEmptyPending && !isEmptyFirst)
        statuses.push_back({ "NetStream.Buffer.Empty" });
    m_wasFull |= m_isFullPending;
    m_isEmptyPending = m_isFullPending = false;
    if (m_isFlushPending.exchange(false))
        statuses.push_back({ "NetStream.Buffer.Flush" });
}
