#pragma once

#include "memory/Locks.h"
#include "memory/StreamTime.h"

#include <cstdint>
#include <vector>

// Bytes a second, over the last two seconds and over all, of one kind of messages.
class ByteRateRing {
public:
    void Add(uint32_t bytes, uint32_t nowMs);
    void MarkPause(bool begins, uint32_t nowMs);
    double Total() const { return m_total; }
    double CurrentRate(uint32_t nowMs) const;
    double MostRate(uint32_t nowMs) const; // without the pauses

private:
    static constexpr uint32_t kRecords = 512;
    enum Kind : uint8_t { kUnused, kBytes, kPause, kResume };
    struct Record {
        uint32_t time = 0;
        uint32_t bytes = 0;
        Kind kind = kUnused;
    };

    void Store(const Record& record)
    {
        m_records.resize(kRecords);
        m_records[++m_count % kRecords] = record;
    }

    double m_total = 0;
    uint32_t m_count = 0;
    std::vector<Record> m_records; // none before the first: most streams only play or only publish
};

// The same by the times that content names.
class MediaRateRing {
public:
    void Add(uint32_t bytes, StreamTime timestamp);
    double Rate() const;        // of what was added last
    double AverageRate() const; // bytes a second; 0 below a second
    double MessageRate() const; // likewise

private:
    static constexpr uint32_t kRecords = 256;
    struct Record {
        StreamTime timestamp;
        uint32_t bytes = 0;
    };

    double m_total = 0;
    uint32_t m_count = 0;
    StreamTime m_lowest, m_highest;
    std::vector<Record> m_records; // likewise
};

// What a stream has received and shown. Any thread.
class StreamStatistics {
public:
    static constexpr int kAll = 0; // beside the types of messages

    void Clear();
    void NoteReceived(int type, uint32_t bytes);
    void NoteFed(bool isVideo, uint32_t bytes, StreamTime timestamp);
    void NotePause(bool begins);
    void NoteFrameShown();

    double ByteCount(int kind);
    double CurrentRate(int kind);
    double MostRate();
    double PlaybackRate();
    double ShownFrameRate(); // pictures a second
    double MeanShownRate();  // of all; 0: not even two
    double EncodedFrameRate();
    double AverageContentRate(bool isVideo);
    double ShownVideoRate(); // bytes a second, by the clock

private:
    static constexpr uint32_t kShownTimes = 16;

    ByteRateRing* Find(int kind);

    CriticalSectionLock m_lock;
    ByteRateRing m_all, m_audio, m_video, m_data;
    MediaRateRing m_audioContent, m_videoContent;
    MediaRateRing m_videoByClock;
    uint32_t m_shownTimes[kShownTimes] = {};
    uint32_t m_shownCount = 0;
    uint32_t m_firstShown = 0; // when
};
