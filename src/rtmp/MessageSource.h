#pragma once

#include "memory/Locks.h"
#include "memory/TCMessage.h"

#include <atomic>
#include <memory>

class SocketWake;

// Where a connection takes its outgoing messages from. Any thread may ask.
class MessageSource {
public:
    virtual std::unique_ptr<TCMessage> PopNext() = 0; // null when there is none
    // The same, but one that gave nothing is asked again only once it has told of more: a connection
    // may have thousands of them.
    std::unique_ptr<TCMessage> PopNew();
    virtual bool IsEmpty() = 0;

    // The thread that takes the messages sleeps while there are none. Null: nobody takes them.
    void SetTaker(std::shared_ptr<SocketWake> taker);
    void TellTaker(); // after each message that came

    static uint64_t NextNumber(); // for each message that is sent

    std::atomic<bool> hasLeft = true; // all of what was taken; the scheduler says so

protected:
    ~MessageSource() = default;

private:
    std::atomic<bool> m_mayHaveMore = true;
    CriticalSectionLock m_takerLock;
    std::shared_ptr<SocketWake> m_taker;
};
