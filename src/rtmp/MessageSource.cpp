#include "rtmp/MessageSource.h"

#include "net/SocketWake.h"

std::unique_ptr<TCMessage> MessageSource::PopNew()
{
    // Taken back first: what comes while it is asked sets it again.
    if (!m_mayHaveMore || !m_mayHaveMore.exchange(false))
        return nullptr;
    std::unique_ptr<TCMessage> message = PopNext();
    if (message)
        m_mayHaveMore = true;
    return message;
}

uint64_t MessageSource::NextNumber()
{
    static std::atomic<uint64_t> s_last = 0;
    return ++s_last;
}

void MessageSource::SetTaker(std::shared_ptr<SocketWake> taker)
{
    const LockGuard guard(m_takerLock);
    m_taker = std::move(taker);
    if (m_taker)
        m_taker->Wake();
}

void MessageSource::TellTaker()
{
    m_mayHaveMore = true;
    const LockGuard guard(m_takerLock);
    if (m_taker)
        m_taker->Wake();
}
