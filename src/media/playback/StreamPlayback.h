#pragma once

#include "host/runtime/PlatformThread.h"
#include "media/decode/AsyncAVDecoder.h"
#include "media/playback/PlayBuffer.h"
#include "media/playback/StreamPublisher.h"
#include "media/playback/StreamStatistics.h"
#include "memory/HeldMemory.h"
#include "rtmp/StreamReceiver.h"
#include "swf/SoundRecord.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class CorePlayer;
class IncomingAudioPlayer;
class MixerChannel;
class NetConnectionIO;
class SObject;
class SecurityContext;

// An event that scripts are to hear of.
struct StreamStatus {
    const char* code;
    const char* level = "status";
    std::string description;
    double details = -1;   // a number; below 0: none
    double seekPoint = -1; // likewise
};

// The part of a NetStream that its threads see: messages come in on any of them, wait, are
// decoded, and are heard and seen when it is their time. It refers to no collected object.
//
// Sound leads: its samples are counted as the device plays them, and the pictures follow.
// Without sound the clock does it. Voices of a live stream without a buffer are heard as soon
// as they come, and pictures don't wait for them.
//
// Locks: m_feedLock, then those of PlayBuffer and of the decoder, then the mixer's. The
// mixer's thread, which holds its own, takes m_soundLock only, inside which there is no
// other but that of the decoded sound.
class StreamPlayback final : public StreamReceiver, public std::enable_shared_from_this<StreamPlayback> {
public:
    explicit StreamPlayback(CorePlayer& player);
    ~StreamPlayback() override; // waits for the threads; Retire and HasRetired spare that

    // ---- Any thread

    void OnMedia(std::unique_ptr<TCMessage> message) override;
    void Put(DecoderPayload message);
    void EndOfStream(); // nothing more comes
    void PublisherHasLeft();
    void GoOn(); // something does

    // What microphones and cameras send to.
    const std::shared_ptr<StreamPublisher> publisher = std::make_shared<StreamPublisher>();

    // ---- The main thread

    // Takes what the server sends for that stream, and sends there. Null: neither.
    void Connect(std::shared_ptr<NetConnectionIO> io, uint32_t streamId);
    void LeaveServer(); // which forgets the stream

    void Play();                           // begins with what comes from now on
    void Stop();                           // the last picture stays, the decoder goes
    void GiveUp() { m_hasGivenUp = true; } // the next tick says so to scripts
    bool HasPlayed() const { return m_hasPlayed; }
    void LetDecoderRest(); // the film is over, and what comes next begins with what decoders need
    void FreeDecoders();   // of what was stopped: in each tick, since their threads end when they can
    void WriteSummary(const std::string& url); // into the log, where that is asked for
    // Drops what waits; goes on with what comes. With a time it is a seek to there.
    void Restart(std::optional<StreamTime> seekTime = {});
    void GiveUpSeek(); // there is nothing: it stands where it was
    bool SeekInBuffer(StreamTime time);
    std::optional<StreamTime> Step(int frames); // where it goes; null: it can't
    void SetPaused(bool isPaused);
    bool IsPlaying() const { return m_isPlaying; }
    bool IsPaused() const { return m_isPaused; }

    void SetBufferTime(uint32_t ms); // 0: plays what comes at once
    uint32_t BufferTime() const { return m_bufferMs; }
    void PlayWhatIsHere() { m_isFullAtOnce = bool(m_isBuffering); } // though there should be more
    void SetMostBufferTime(uint32_t ms) { m_mostBufferMs = ms; }
    void SetHistory(uint32_t ms) { buffer.SetHistory(ms); }
    void SetLive(bool isLive) { m_isLive = m_catchesUp = isLive; }
    void SetCatchesUp() { m_catchesUp = true; } // when more waits than should
    void SetSoundTransform(const SoundTransform& transform);
    void SetDeblocking(int level);

    // Drops what still comes until the server begins anew. With keepsBuffer it goes on behind
    // what is here.
    void DiscardUntilBegin(bool keepsBuffer = false);
    void BeginStream();
    StreamTime NewestTime(); // of the pictures that have come, or of the sound where there are none
    void ShowHeldPictures();
    // Another stream is to take over from here on; what waits behind that still can go.
    StreamTime BeginSwitch();

    // Where it is heard.
    struct SoundPlace {
        SecurityContext* context; // of those who may read the samples; null: nobody
        SObject* node;            // whose clips' sound controls apply; null: none
    };
    // In each tick. Answers whether there is a new picture.
    bool Tick(const SoundPlace& place, std::vector<StreamStatus>& statuses);
    const DecodedFrame& Picture() const { return m_picture; }
    void DropPicture() { m_picture = {}; }
    DecoderPayload TakeData(); // a data message whose time has come; null: none

    StreamTime Position() const { return m_position; }
    uint32_t BufferedTime(bool withPosition = true);
    uint32_t QueueLength(int kind); // ms, with what the decoder has
    bool HasEnded() const { return m_isEnded; }
    bool IsBuffering() const { return m_isBuffering; }
    // All that came has been played. A stream that has nothing to show ends at once.
    bool IsOver();
    int AudioCodec() const { return m_audioCodec; } // FLV's sound byte without its low half
    int VideoCodec() const { return m_videoCodec; }
    AsyncAVDecoder* Decoder() const { return m_decoder.get(); } // null while there is nothing to play
    void QueueStatus(const char* code, std::string description = {});

    PlayBuffer buffer;
    StreamStatistics statistics;

    // Ends the threads; afterwards only HasRetired is called.
    void Retire();
    bool HasRetired() const;

private:
    friend class StreamSoundSource;
    static constexpr int32_t kLeastJumpMs = 1000; // clocks that follow a microphone step back a little at times

    bool IsVoice(const TCMessage& message) const;
    void PlayVoice(DecoderPayload message);
    void EndDecoding();
    void NoteHeldMemory();
    void NoteActivity();
    bool HasToFeed();
    void StartWorker();
    static void RunWorker(void* self);
    void Feed();
    bool ChooseStart();
    std::optional<StreamTime> BeginsAt();
    std::optional<StreamTime> LastFed() const; // to the decoder
    bool HasReachedLastFed() const;
    void NoteFed(int kind, StreamTime time);
    void ForgetFed()
    {
        m_lastFed[0] = m_lastFed[1] = std::nullopt;
        m_isSoundFed = false;
        m_newStart = std::nullopt;
    }

    void ResetClock(StreamTime start);
    void StartClock(const SoundPlace& place);
    void StopSound();
    StreamTime ReadClock();
    void UpdatePosition();
    void CatchUp();
    void StartBuffering();
    bool HasPlayedAll();
    void CheckStarved();
    void CheckBufferFull();
    bool ShowFrame();
    void PumpStatus(std::vector<StreamStatus>& statuses);
    int FetchSound(int16_t* out, int frames); // the mixer's thread

    CorePlayer& m_player;
    std::shared_ptr<NetConnectionIO> m_io;
    uint32_t m_streamId = 0;
    std::unique_ptr<AsyncAVDecoder> m_decoder; // the main thread changes it, under the feed lock
    std::vector<std::unique_ptr<AsyncAVDecoder>> m_endedDecoders;
    int m_deblocking = 0;
    bool m_hasPlayed = false;
    bool m_hasGivenUp = false;
    bool m_isActive = false;                      // it decodes, as the player was told
    std::shared_ptr<IncomingAudioPlayer> m_voice; // made with the decoder; under the feed lock
    std::atomic<bool> m_hasVoice = false;         // in place of sound for the mixer
    PlatformEvent m_wake;
    std::atomic<bool> m_hasWorked = false; // the worker, since it was started last
    std::atomic<bool> m_isRetired = false;

    std::atomic<bool> m_isPlaying = false;
    std::atomic<bool> m_isPaused = false;
    std::atomic<bool> m_isEnded = false;
    std::atomic<bool> m_isDiscarding = false;
    bool m_keepsBuffer = false; // when the server begins anew
    std::atomic<bool> m_isBuffering = true;
    std::atomic<bool> m_isLive = false;
    bool m_catchesUp = false;
    std::atomic<uint32_t> m_bufferMs = 0;
    uint32_t m_mostBufferMs = 0; // 0: no limit
    std::atomic<int> m_audioCodec = kNoCodec;
    std::atomic<int> m_videoCodec = kNoCodec;

    CriticalSectionLock m_feedLock;                      // of the following; the worker holds it while it feeds
    std::atomic<std::optional<StreamTime>> m_lastFed[2]; // null: nothing yet
    std::atomic<bool> m_isSoundFed = false;              // since there was none
    std::atomic<bool> m_hasToldEnd = false;              // the decoder
    std::atomic<std::optional<StreamTime>> m_newStart;   // the publisher has begun anew, with that time

    // The clock stands until it is started again, at this time: that of the first message.
    std::atomic<bool> m_isClockReset = true;
    std::atomic<std::optional<StreamTime>> m_startTime;
    std::atomic<bool> m_hasSound = false;
    std::atomic<bool> m_isMuted = false; // the mixer takes no sound
    std::atomic<bool> m_isFullAtOnce = false;

    std::atomic<StreamTime> m_position = StreamTime();
    StreamTime m_positionBefore; // the seek
    std::optional<StreamTime> m_seekTarget;
    bool m_isStepping = false;
    uint32_t m_clockStart = 0; // by the player's clock, without sound
    uint32_t m_lastCatchUp = 0;
    StreamTime m_lastClock; // and when it was read
    uint32_t m_lastClockTime = 0;
    HeldMemory m_heldMemory; // while it plays
    DecodedFrame m_picture;
    bool m_showsFirst = true; // the next picture is shown at once

    CriticalSectionLock m_soundLock; // of whether the sound is on, the clock's offset and the frames fetched
    bool m_isSoundOn = false;
    StreamTime m_clockOffset; // where the time played begins
    uint64_t m_fetched = 0;   // frames
    std::atomic<bool> m_isSoundDry = false;
    std::atomic<int> m_catchUpDivisor = 0;
    MixerChannel* m_channel = nullptr; // one reference
    SoundRecord m_soundRecord;
    bool m_hasTransform = false;
    SoundTransform m_transform;

    // For scripts, which hear of it ten times a second at most
    uint32_t m_lastPump = 0;
    uint32_t m_emptyTime = 0;
    uint32_t m_fullTime = 0;
    bool m_isEmptyPending = false;
    bool m_isFullPending = false;
    bool m_wasFull = false;
    std::atomic<bool> m_isFlushPending = false;
    std::vector<StreamStatus> m_pending;

    PlatformThread m_worker { 129 };
};
