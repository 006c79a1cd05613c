#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <string>
#include <string_view>

// Puts the fragments of a flow from the other end together again.
class RtmfpReceiveFlow {
public:
    RtmfpReceiveFlow(uint64_t id, std::string metadata, uint64_t answers, size_t maxMessage);

    const uint64_t id;
    const std::string metadata;
    const uint64_t answers; // a flow of ours; 0: none
    const size_t maxMessage;

    // ---- For the session

    // False: it has no room here and counts as lost.
    bool Take(uint64_t number, uint64_t forward, uint8_t flags, std::string_view data);
    bool PopMessage(std::string& message); // false when none is whole
    const std::string* NextMessage() const { return m_messages.empty() ? nullptr : &m_messages.front(); }
    const std::string& Begun() const { return m_message; } // the first part of one whose rest is on its way
    bool HasEnded() const { return m_finalNumber && m_next > m_finalNumber; }
    uint64_t Next() const { return m_next; } // what came before it is known
    bool HasGap() const { return !m_pieces.empty(); }
    size_t WaitingBytes() const { return m_waitingBytes; }
    size_t MaxWaiting() const { return maxMessage + (1 << 20); } // then the other end has to wait
    void AppendAcknowledgement(std::string& packet, uint64_t room) const;

    uint64_t endedMs = 0; // 0: goes on
    size_t toldBytes = 0; // of what has begun
    bool owesAnswer = false;

private:
    struct Piece {
        std::string data;
        uint8_t flags;
    };

    void Assemble();
    void Join(const Piece& piece);

    std::map<uint64_t, Piece> m_pieces; // that came too early
    uint64_t m_next = 1;                // all before it have come, or never will
    uint64_t m_forward = 0;             // what is missing up to here never will
    uint64_t m_finalNumber = 0;
    std::string m_message; // begun
    bool m_hasBegun = false;
    std::deque<std::string> m_messages; // whole
    size_t m_waitingBytes = 0;          // in all three
};
