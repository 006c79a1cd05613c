#pragma once

#include "media/file/MediaFileReader.h"
#include "media/file/Mp4Samples.h"

// MP4 and F4V files.
class Mp4Reader final : public MediaFileReader {
public:
    enum class Opened { done, needsBytes, invalid, nothingToPlay };

    Mp4Reader(SourceStore& store, bool amf3)
        : m_store(store)
        , m_amf3(amf3)
    {
    }

    Opened Open(); // as long as bytes are missing, again

    Result Next(Messages& out) override;
    Result Seek(int32_t ms) override;
    int32_t LastSeekableTime() const override { return m_records.empty() ? 0 : m_records.back().time; }

private:
    int64_t FileLength() const;
    std::unique_ptr<TCMessage> Read(const Mp4SampleRecord& record);
    void AddFacts(Messages& out);
    void RepeatBefore(const Mp4SampleRecord& next, Messages& out);

    SourceStore& m_store;
    const bool m_amf3;
    Mp4Movie m_movie;
    std::vector<Mp4SampleRecord> m_records; // by time
    size_t m_next = 0;
    int64_t m_movieSearched = 0; // so far no movie box begins in the file
    int64_t m_xmpSearched = 0;   // likewise the other facts
    bool m_hasVideo = false;
    bool m_hasSentFacts = false;
    bool m_hasSentXmp = false;
    bool m_repeats = false; // behind a seek
};
