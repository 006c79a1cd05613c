#pragma once

#include "memory/Locks.h"
#include "rtmp/StreamReceiver.h"

#include <cstdint>
#include <deque>
#include <map>
#include <memory>

class CorePlayer;

bool IsStreamMedia(const TCMessage& message);       // sound, pictures, data
uint32_t ConcernedStream(const TCMessage& message); // 0: the connection itself

// Sorts what a server sends: media goes straight to the stream that it is for, all else
// waits for the main thread.
//
// Order within a stream is kept: as long as one of its messages waits for the main thread
// or is being handled there, its media waits behind it. "Stream begin", for one, empties
// the queues that the media goes to.
class StreamInbox {
public:
    static constexpr uint64_t kMaxWaitingBytes = 16u << 20; // for the main thread; then the server has to wait
    static constexpr uint64_t kMaxEarlyBytes = 1u << 20;    // for receivers that are still to come

    explicit StreamInbox(CorePlayer* player);

    // The connection's thread
    void Put(std::unique_ptr<TCMessage> message);
    bool IsFull();
    bool HasManyOf(uint32_t streamId); // a program that isn't the server has to wait with more for it
    void WakePlayer();

    // The main thread. What Take answers counts as being handled until the next call.
    std::unique_ptr<TCMessage> Take(); // null when there is none
    bool HasWaiting();
    void GiveToReceiver(std::unique_ptr<TCMessage> message);
    // Null takes it away: afterwards it is not called. Hold no lock that OnMedia wants.
    void SetReceiver(uint32_t streamId, std::shared_ptr<StreamReceiver> receiver);
    void ForgetPlayer(); // it hears nothing more

private:
    void DropEarly();

    CriticalSectionLock m_receiverLock; // held while a receiver is called; taken before the other
    std::map<uint32_t, std::shared_ptr<StreamReceiver>> m_receivers;
    std::deque<std::unique_ptr<TCMessage>> m_early; // media that nobody takes yet
    uint64_t m_earlyBytes = 0;

    CriticalSectionLock m_lock;
    CorePlayer* m_player; // null once it is no longer interested
    std::deque<std::unique_ptr<TCMessage>> m_waiting;
    uint64_t m_waitingBytes = 0;
    struct Busy {
        uint32_t messages = 0; // with the one that is being handled
        uint64_t bytes = 0;
    };
    std::map<uint32_t, Busy> m_busy; // streams with messages that wait
    uint32_t m_handled = 0;          // the stream of the message taken last; 0: none
};
