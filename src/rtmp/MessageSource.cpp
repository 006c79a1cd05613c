#include "rtmp/MessageSource.h"

#include "net/SocketWake.h"

void MessageSource::SetTaker(std::shared_ptr<SocketWake> taker)
{
    const LockGuard guard(m_takerLock);
    m_taker = std::move(taker);
    if (m_taker)
        m_taker->Wake();
}

void MessageSource::TellTaker()
{
    const LockGuard guard(m_takerLock);
    if (m_taker)
        m_taker->Wake();
}
