// With SLOW_LOOPBACK in its environment, what a test program says to this machine takes as long as over a real line:
// 40 ms each way, and 2 Mbit/s. Its own connect and sendto stand before those of the system.

#include <arpa/inet.h>
#include <chrono>
#include <deque>
#include <dlfcn.h>
#include <map>
#include <memory>
#include <mutex>
#include <poll.h>
#include <string>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace {

using Clock = std::chrono::steady_clock;

constexpr auto kDelay = std::chrono::milliseconds(40);
constexpr auto kPerByte = std::chrono::microseconds(4);
constexpr auto kLongestQueue = std::chrono::milliseconds(250); // of a router

// When what enters the line now comes out.
struct Line {
    Clock::time_point free = {};

    Clock::time_point Enter(size_t bytes)
    {
        free = std::max(free, Clock::now()) + bytes * kPerByte;
        return free + kDelay;
    }
};

struct Piece {
    Clock::time_point due;
    std::string bytes;
};

struct Descriptor {
    ~Descriptor() { close(number); }
    const int number;
};

// One direction of a connection, until its sender has ended.
void Carry(const std::shared_ptr<Descriptor>& from, const std::shared_ptr<Descriptor>& to)
{
    constexpr size_t kMostPieces = 40;
    Line line;
    std::deque<Piece> pieces;
    for (bool isOpen = true; isOpen || !pieces.empty();) {
        const bool hears = isOpen && pieces.size() < kMostPieces;
        const auto wait = pieces.empty() ? kDelay : std::max<Clock::duration>(pieces.front().due - Clock::now(), {});
        const auto waitMs = int(std::chrono::ceil<std::chrono::milliseconds>(wait).count());
        pollfd sender = { from->number, POLLIN, 0 };
        if (poll(&sender, hears, waitMs) > 0) {
            char buffer[1400];
            const ssize_t count = recv(from->number, buffer, sizeof buffer, 0);
            isOpen = count > 0;
            if (isOpen)
                pieces.push_back({ line.Enter(size_t(count)), std::string(buffer, size_t(count)) });
        }
        for (; !pieces.empty() && pieces.front().due <= Clock::now(); pieces.pop_front()) {
            std::string_view left = pieces.front().bytes;
            while (!left.empty()) {
                const ssize_t count = send(to->number, left.data(), left.size(), MSG_NOSIGNAL);
                if (count <= 0) { // nobody takes it any more
                    shutdown(from->number, SHUT_RDWR);
                    return;
                }
                left.remove_prefix(size_t(count));
            }
        }
    }
    shutdown(to->number, SHUT_WR);
}

bool IsSlow(int socket, const sockaddr* address, int type)
{
    static const bool isOn = getenv("SLOW_LOOPBACK") != nullptr;
    int found = 0;
    socklen_t length = sizeof found;
    return isOn && address && address->sa_family == AF_INET
        && reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr == htonl(INADDR_LOOPBACK)
        && getsockopt(socket, SOL_SOCKET, SO_TYPE, &found, &length) == 0 && found == type;
}

template <class Function> Function* Next(const char* name)
{
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

// Datagrams that are under way.
class Datagrams {
public:
    static Datagrams& Get()
    {
        static Datagrams* const all = new Datagrams; // its thread goes on to the end
        return *all;
    }

    void Send(int socket, const void* bytes, size_t size, const sockaddr* to, socklen_t length)
    {
        const std::lock_guard guard(m_lock);
        Line& line = m_lines[socket];
        if (line.free - Clock::now() > kLongestQueue)
            return; // lost
        const auto address = reinterpret_cast<const char*>(to);
        m_underWay.emplace(line.Enter(size),
            Datagram { std::make_shared<Descriptor>(dup(socket)), std::string(static_cast<const char*>(bytes), size),
                std::string(address, length) });
    }

private:
    struct Datagram {
        std::shared_ptr<Descriptor> socket;
        std::string bytes, to;
    };

    Datagrams()
    {
        std::thread([this] {
            for (;; std::this_thread::sleep_for(std::chrono::milliseconds(1)))
                Deliver();
        }).detach();
    }

    void Deliver()
    {
        static const auto next = Next<decltype(sendto)>("sendto");
        const std::lock_guard guard(m_lock);
        while (!m_underWay.empty() && m_underWay.begin()->first <= Clock::now()) {
            const Datagram& one = m_underWay.begin()->second;
            next(one.socket->number, one.bytes.data(), one.bytes.size(), MSG_NOSIGNAL | MSG_DONTWAIT,
                reinterpret_cast<const sockaddr*>(one.to.data()), socklen_t(one.to.size()));
            m_underWay.erase(m_underWay.begin());
        }
    }

    std::mutex m_lock;
    std::map<int, Line> m_lines; // by sockets
    std::multimap<Clock::time_point, Datagram> m_underWay;
};

} // namespace

// The caller gets a connection to a place of this file's own, from where another one leads to the server.
extern "C" __attribute__((visibility("default"))) int connect(int socket, const sockaddr* address, socklen_t length)
{
    static const auto next = Next<decltype(connect)>("connect");
    if (!IsSlow(socket, address, SOCK_STREAM))
        return next(socket, address, length);
    const auto server = std::make_shared<Descriptor>(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (const int result = next(server->number, address, length); result != 0)
        return result;
    const Descriptor door(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in place = {};
    socklen_t size = sizeof place;
    place.sin_family = AF_INET;
    place.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    auto* const own = reinterpret_cast<sockaddr*>(&place);
    if (bind(door.number, own, size) != 0 || listen(door.number, 1) != 0 || getsockname(door.number, own, &size) != 0)
        return -1;
    const int result = next(socket, own, size);
    const int error = errno; // one that doesn't wait is still connecting
    const auto caller = std::make_shared<Descriptor>(accept4(door.number, nullptr, nullptr, SOCK_CLOEXEC));
    std::thread(Carry, caller, server).detach();
    std::thread(Carry, server, caller).detach();
    errno = error;
    return result;
}

extern "C" __attribute__((visibility("default"))) ssize_t sendto(
    int socket, const void* bytes, size_t size, int flags, const sockaddr* address, socklen_t length)
{
    static const auto next = Next<decltype(sendto)>("sendto");
    if (!IsSlow(socket, address, SOCK_DGRAM))
        return next(socket, bytes, size, flags, address, length);
    Datagrams::Get().Send(socket, bytes, size, address, length);
    return ssize_t(size);
}
