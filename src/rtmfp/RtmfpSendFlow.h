#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <vector>

// Messages on their way to the other end of a session, in order and whole.
//
// Its sender may keep it after the session has ended: then it takes no more messages.
class RtmfpSendFlow {
public:
    static constexpr size_t kMaxMessage = 1 << 20;              // between attendees
    static constexpr size_t kMaxServerMessage = (16 << 20) - 1; // as over TCP
    static constexpr size_t kBufferLimit = 64 << 10;            // may wait at most; with more it isn't writable
    static constexpr size_t kMostWaiting = 16 << 20;            // for senders that ignore IsWritable

    struct Options {
        std::string metadata;            // what the flow is for
        uint64_t answers = 0;            // a flow of the other end's; 0: none
        int priority = 0;                // the higher goes first
        bool isReliable = true;          // else a message is given up when a part of it is lost
        bool isUrgent = false;           // for little that can't wait: sound
        size_t maxMessage = kMaxMessage; // the session knows it
    };

    RtmfpSendFlow(uint64_t id, Options options);

    bool Send(std::string_view message); // false: the flow is closed or full, or the message too long
    void Finish();                       // what waits still goes out
    void Close();                        // at once, since the session or the other end wants no more
    bool IsOpen() const { return m_isOpen; }
    // What waits would leave within half a second: on a slow line all that follows would else come late.
    bool IsWritable() const { return m_isOpen && m_waitingBytes < m_mostWaiting; }
    bool IsEmpty() const { return m_fragments.empty(); } // everything has come
    bool IsDone() const { return !m_isOpen && IsEmpty(); }
    size_t WaitingBytes() const { return m_waitingBytes; }
    static size_t CostOf(size_t message); // that it adds to them
    uint32_t GetSrtt() const { return roundTripMs; }
    double GetDeliveryRatio(uint64_t nowMs) const; // of the last 5 s; 1 at first

    const uint64_t id;
    Options options;
    uint32_t roundTripMs = 0; // smoothed; the session keeps it

    // ---- For the session

    struct Fragment {
        uint64_t number;
        std::string data;
        uint8_t flags;       // as on the wire
        uint64_t message;    // the number of its first fragment
        uint64_t packet = 0; // brings it; 0: it waits
    };

    bool WasSent(const Fragment& fragment) const { return fragment.number <= m_highestSent; }
    Fragment* NextToSend(); // null when none waits, or the other end has no room for it
    // Behind is the number before it in the same packet and flow; 0: none.
    void AppendChunk(const Fragment& fragment, uint64_t behind, std::string& packet) const;
    size_t ChunkSize(const Fragment& fragment) const; // or a few bytes less
    void OnSent(Fragment& fragment, uint64_t packet);
    // These have come; adds the packets that brought them.
    void OnDelivered(uint64_t first, uint64_t last, uint64_t nowMs, std::vector<uint64_t>& packets);
    void SetRoom(uint64_t bytes) { m_room = bytes; } // at the other end
    bool IsUnderWay(uint64_t number, uint64_t packet) const;
    void OnLost(uint64_t number, uint64_t packet, uint64_t nowMs); // unless it came all the same
    bool IsBlocked() const;                                        // until the other end has room

private:
    struct Second {
        uint64_t second = 0;
        uint32_t delivered = 0;
        uint32_t lost = 0;
    };

    size_t IndexOf(uint64_t number) const; // or of the next one that is there
    void Add(std::string_view data, uint8_t flags, uint64_t message);
    void GiveUp(uint64_t message);
    uint64_t ForwardNumber() const;
    Second& CountsOf(uint64_t nowMs);
    void Measure(size_t delivered, uint64_t nowMs);

    std::deque<Fragment> m_fragments; // that the other end lacks, by their numbers
    size_t m_firstWaiting = 0;        // none waits before it
    uint64_t m_nextNumber = 1;
    uint64_t m_highestSent = 0;
    size_t m_waitingBytes = 0;
    size_t m_mostWaiting = 4 << 10;
    size_t m_measuredBytes = 0; // that have come since then
    uint64_t m_measuredMs = 0;
    uint64_t m_underWay = 0; // bytes
    uint64_t m_room = kBufferLimit;
    bool m_isOpen = true;
    bool m_isKnown = false; // the other end knows what the flow is for
    Second m_seconds[5];
};
