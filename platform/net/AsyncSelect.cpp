// Sockets that tell windows what they have: one thread waits for all of them.

#include "platform/net/Sockets.h"
#include "winuser.h"

#include <cerrno>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <system_error>
#include <thread>
#include <unistd.h>

// Each event names a handle, so that a socket closed meanwhile isn't found any more.
constexpr uint64_t kAddressEvent = uint64_t(1) << 32;

static void WatchSockets(int poll)
{
    for (;;) {
        epoll_event events[64];
        const int count = epoll_wait(poll, events, 64, -1);
        if (count < 0 && errno != EINTR)
            return;
        for (int i = 0; i < count; i++) {
            const uint64_t data = events[i].data.u64;
            const ObjectRef<SocketObject> socket
                = FindObject<SocketObject>(reinterpret_cast<HANDLE>(data & ~kAddressEvent));
            if (!socket)
                continue;
            if (data & kAddressEvent)
                socket->OnAddressChange();
            else
                socket->OnReady(events[i].events);
        }
    }
}

// -1 while there is no thread to be had.
static int SharedPoll()
{
    static std::mutex s_lock;
    static int s_poll = -1;
    const std::lock_guard guard(s_lock);
    if (s_poll >= 0)
        return s_poll;
    const int made = epoll_create1(EPOLL_CLOEXEC);
    try {
        std::thread(WatchSockets, made).detach();
        s_poll = made;
    } catch (const std::system_error&) {
        close(made);
    }
    return s_poll;
}

SocketObject::~SocketObject()
{
    close(descriptor);
    if (m_addresses >= 0)
        close(m_addresses);
}

int SocketObject::Select(HANDLE handle, HWND window, UINT message, long events)
{
    const std::lock_guard guard(m_lock);
    m_handle = handle;
    m_window = window;
    m_message = message;
    m_events = events;
    m_posted = 0;
    if (!events) {
        if (m_isWatched)
            epoll_ctl(SharedPoll(), EPOLL_CTL_DEL, descriptor, nullptr);
        m_isWatched = false;
        return 0;
    }
    if (SharedPoll() < 0) {
        errno = ENOBUFS;
        return SOCKET_ERROR;
    }
    Arm();
    return 0;
}

// Under the lock. The poll tells each thing once and is armed again for the next.
void SocketObject::Arm()
{
    uint32_t wanted = 0;
    if (m_events & (FD_READ | FD_CLOSE) && !(m_posted & (FD_READ | FD_CLOSE)))
        wanted |= EPOLLIN | EPOLLRDHUP;
    if (m_events & FD_WRITE & ~m_posted)
        wanted |= EPOLLOUT;
    if (!wanted)
        return;
    epoll_event event = {};
    event.events = wanted | EPOLLONESHOT;
    event.data.u64 = uint64_t(m_handle);
    epoll_ctl(SharedPoll(), m_isWatched ? EPOLL_CTL_MOD : EPOLL_CTL_ADD, descriptor, &event);
    m_isWatched = true;
}

void SocketObject::Post(long event, int error)
{
    m_posted |= event;
    if (m_events & event)
        PostMessageW(m_window, m_message, WPARAM(m_handle), MAKELONG(event, error));
}

void SocketObject::OnReady(uint32_t ready)
{
    const std::lock_guard guard(m_lock);
    if (!m_events)
        return;
    if (ready & EPOLLOUT && !(m_posted & FD_WRITE))
        Post(FD_WRITE, 0);
    if (ready & ~uint32_t(EPOLLOUT) && !(m_posted & (FD_READ | FD_CLOSE))) {
        char byte;
        const ssize_t count = ::recv(descriptor, &byte, 1, MSG_PEEK | MSG_DONTWAIT);
        if (count > 0 || (count == 0 && type == SOCK_DGRAM))
            Post(FD_READ, 0);
        else if (count == 0 || errno != EAGAIN)
            Post(FD_CLOSE, count == 0 ? 0 : WinsockError(errno));
    }
    Arm();
}

void SocketObject::AllowRead()
{
    const std::lock_guard guard(m_lock);
    if (!(m_posted & FD_READ))
        return;
    m_posted &= ~FD_READ;
    Arm();
}

void SocketObject::AllowWrite()
{
    const std::lock_guard guard(m_lock);
    if (!(m_posted & FD_WRITE))
        return;
    m_posted &= ~FD_WRITE;
    Arm();
}

// ---- Changes of the machine's addresses

bool SocketObject::WatchAddresses(HANDLE handle)
{
    const std::lock_guard guard(m_lock);
    epoll_event event = {};
    event.events = EPOLLIN | EPOLLONESHOT;
    event.data.u64 = uint64_t(handle) | kAddressEvent;
    if (m_addresses >= 0)
        return epoll_ctl(SharedPoll(), EPOLL_CTL_MOD, m_addresses, &event) == 0;
    m_addresses = ::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE);
    sockaddr_nl address = {};
    address.nl_family = AF_NETLINK;
    address.nl_groups = family == AF_INET6 ? RTMGRP_IPV6_IFADDR : RTMGRP_IPV4_IFADDR;
    return m_addresses >= 0 && ::bind(m_addresses, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0
        && epoll_ctl(SharedPoll(), EPOLL_CTL_ADD, m_addresses, &event) == 0;
}

void SocketObject::OnAddressChange()
{
    const std::lock_guard guard(m_lock);
    char message[4096];
    while (::recv(m_addresses, message, sizeof message, 0) > 0) { }
    Post(FD_ADDRESS_LIST_CHANGE, 0);
}
