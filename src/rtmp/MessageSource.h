#pragma once

#include "memory/Locks.h"
#include "memory/TCMessage.h"

#include <memory>

class SocketWake;

// Where a connection takes its outgoing messages from. Any thread may ask.
class MessageSource {
public:
    virtual std::unique_ptr<TCMessage> PopNext() = 0; // null when there is none
    virtual bool IsEmpty() = 0;

    // The thread that takes the messages sleeps while there are none. Null: nobody takes them.
    void SetTaker(std::shared_ptr<SocketWake> taker);
    void TellTaker(); // after each message that came

protected:
    ~MessageSource() = default;

private:
    CriticalSectionLock m_takerLock;
    std::shared_ptr<SocketWake> m_taker;
};
