#pragma once

#include "memory/TCMessage.h"

#include <cstdint>
#include <memory>
#include <string>

// Cuts the messages of one chunk stream into chunks, one call a chunk, so that other
// streams can send theirs in between.
class RtmpChunkWriter {
public:
    static constexpr uint32_t kMaxId = 65599;

    explicit RtmpChunkWriter(uint32_t id); // 2 to kMaxId

    void Start(std::unique_ptr<TCMessage> message); // when the last one is out
    bool HasMore() const { return m_message != nullptr; }
    void AppendChunk(uint32_t chunkSize, std::string& wire);

private:
    void AppendHeader(std::string& wire);
    int ChooseFormat() const;

    const uint32_t m_id;
    std::unique_ptr<TCMessage> m_message;
    uint32_t m_sent = 0; // of its payload
    uint32_t m_timeField = 0;

    // What the last message's header said; a format of -1: there was none.
    int m_lastFormat = -1;
    uint8_t m_lastType = 0;
    uint32_t m_lastLength = 0;
    uint32_t m_lastStreamId = 0;
    uint32_t m_lastTimestamp = 0;
};
