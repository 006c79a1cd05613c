// Messages from one end to the other over sockets of this machine, through a relay that can lose
// datagrams; beside the common library for such transports.

#include "memory/PageHeap.h"
#include "rtmfp/DatagramSockets.h"
#include "rtmfp/RtmfpEndpoint.h"
#include "runtime/Clock.h"

#include <atomic>
#include <benchmark/benchmark.h>
#include <chrono>
#include <poll.h>
#include <random>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <usrsctp.h>

namespace {

constexpr size_t kMessage = 16 << 10;

struct Socket {
    Socket()
        : handle(socket(AF_INET, SOCK_DGRAM, 0))
    {
        const SystemAddress any(RtmfpAddress { { 127, 0, 0, 1 } });
        const int size = 4 << 20;
        setsockopt(handle, SOL_SOCKET, SO_RCVBUF, &size, sizeof size);
        bind(handle, any.Get(), socklen_t(any.length));
        sockaddr_in6 own = {};
        socklen_t length = sizeof own;
        getsockname(handle, reinterpret_cast<sockaddr*>(&own), &length);
        address = AddressOf(reinterpret_cast<const sockaddr*>(&own));
    }
    ~Socket() { close(handle); }

    void Send(const RtmfpAddress& to, const void* bytes, size_t size) const
    {
        const SystemAddress place(to);
        sendto(handle, bytes, size, 0, place.Get(), socklen_t(place.length));
    }
    // 0: nothing came in that time.
    size_t Receive(void* bytes, size_t size, int waitMs) const
    {
        pollfd waiting = { handle, POLLIN, 0 };
        if (waitMs && poll(&waiting, 1, waitMs) <= 0)
            return 0;
        return size_t(std::max<ssize_t>(recv(handle, bytes, size, MSG_DONTWAIT), 0));
    }

    int handle;
    RtmfpAddress address;
};

// What comes to either side goes out to the one behind the other.
class Relay {
public:
    explicit Relay(int lossPercent)
        : m_lossPercent(lossPercent)
    {
    }
    ~Relay()
    {
        m_isDone = true;
        m_thread.join();
    }
    void Start()
    {
        m_thread = std::thread([this] { Run(); });
    }

    Socket sides[2];      // where the ends send to
    RtmfpAddress ends[2]; // behind them

private:
    void Run()
    {
        std::mt19937 random(1);
        char buffer[2048];
        while (!m_isDone) {
            pollfd waiting[] = { { sides[0].handle, POLLIN, 0 }, { sides[1].handle, POLLIN, 0 } };
            poll(waiting, 2, 10);
            for (int i = 0; i < 2; i++) {
                while (const size_t size = sides[i].Receive(buffer, sizeof buffer, 0)) {
                    if (int(random() % 100) >= m_lossPercent)
                        sides[1 - i].Send(ends[1 - i], buffer, size);
                }
            }
        }
    }

    const int m_lossPercent;
    std::atomic<bool> m_isDone = false;
    std::thread m_thread;
};

// One end, on a thread of its own.
struct End : RtmfpListener {
    End(bool isServer, const RtmfpAddress& relay)
        : relay(relay)
    {
        RtmfpEndpoint::Settings settings;
        settings.isServer = isServer;
        settings.random = [random = std::mt19937(isServer)](void* bytes, size_t size) mutable {
            std::generate_n(static_cast<uint8_t*>(bytes), size, [&] { return uint8_t(random()); });
            return true;
        };
        endpoint = std::make_unique<RtmfpEndpoint>(settings, static_cast<RtmfpListener&>(*this));
    }

    void Run(const std::atomic<bool>& isDone)
    {
        char buffer[2048];
        while (!isDone) {
            const auto wait = int64_t(endpoint->NextCallMs() - GetClockMs());
            size_t size = socket.Receive(buffer, sizeof buffer, int(std::clamp<int64_t>(wait, 0, 5)));
            for (int i = 0; size && i < 64; i++) {
                endpoint->Receive(relay, { buffer, size }, GetClockMs());
                size = socket.Receive(buffer, sizeof buffer, 0);
            }
            for (bool hasSent = true; hasSent;) {
                while (flow && flow->IsWritable())
                    flow->Send(std::string_view(message, kMessage));
                const std::vector<RtmfpEndpoint::Datagram> datagrams = endpoint->Advance(GetClockMs());
                for (const RtmfpEndpoint::Datagram& datagram : datagrams)
                    socket.Send(datagram.to, datagram.bytes.data(), datagram.bytes.size());
                hasSent = flow && !datagrams.empty();
            }
        }
    }

    void OnSessionOpened(RtmfpSession& session) override
    {
        if (session.isInitiator)
            flow = session.OpenFlow({ "x" });
    }
    void OnSessionEnded(RtmfpSession&) override { }
    void OnOpenFailed(const std::string&) override { }
    bool OnFlow(RtmfpSession&, const RtmfpReceiveFlow&) override { return true; }
    void OnFlowEnded(RtmfpSession&, const RtmfpReceiveFlow&) override { }
    void OnMessage(RtmfpSession&, const RtmfpReceiveFlow&, std::string bytes) override { received += bytes.size(); }

    const RtmfpAddress relay;
    Socket socket;
    std::unique_ptr<RtmfpEndpoint> endpoint;
    std::shared_ptr<RtmfpSendFlow> flow;
    std::atomic<size_t> received = 0;
    char message[kMessage] = {};
};

// Bytes in a second, once it is under way.
template <class Received> double Measure(const Received& received)
{
    const auto sleep = [](int ms) { std::this_thread::sleep_for(std::chrono::milliseconds(ms)); };
    while (!received())
        sleep(1);
    sleep(300);
    const size_t before = received();
    const auto start = std::chrono::steady_clock::now();
    sleep(2000);
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    return double(received() - before) / time.count();
}

double MeasureRtmfp(int lossPercent)
{
    Relay relay(lossPercent);
    End server(true, relay.sides[1].address), client(false, relay.sides[0].address);
    relay.ends[0] = client.socket.address;
    relay.ends[1] = server.socket.address;
    relay.Start();
    std::atomic<bool> isDone = false;
    client.endpoint->OpenServer("rtmfp://server", { relay.sides[0].address }, GetClockMs());
    std::thread threads[] = { std::thread([&] { server.Run(isDone); }), std::thread([&] { client.Run(isDone); }) };
    const double rate = Measure([&] { return server.received.load(); });
    isDone = true;
    for (std::thread& thread : threads)
        thread.join();
    return rate;
}

// --- The library

struct SctpEnd {
    Socket socket;
    RtmfpAddress relay;
};

int SendSctp(void* end, void* bytes, size_t size, uint8_t, uint8_t)
{
    const SctpEnd& from = *static_cast<SctpEnd*>(end);
    from.socket.Send(from.relay, bytes, size);
    return 0;
}

std::atomic<size_t> s_sctpReceived;

int ReceiveSctp(struct socket*, union sctp_sockstore, void* data, size_t size, struct sctp_rcvinfo, int, void*)
{
    if (data)
        s_sctpReceived += size;
    free(data);
    return 1;
}

sockaddr_conn PlaceOf(SctpEnd& end)
{
    sockaddr_conn place = {};
    place.sconn_family = AF_CONN;
    place.sconn_port = htons(5000);
    place.sconn_addr = &end;
    return place;
}

double MeasureSctp(int lossPercent)
{
    static const bool isReady = [] {
        usrsctp_init(0, SendSctp, nullptr);
        usrsctp_sysctl_set_sctp_ecn_enable(0);
        return true;
    }();
    (void)isReady;
    Relay relay(lossPercent);
    SctpEnd ends[2];
    std::atomic<bool> isDone = false;
    std::vector<std::thread> threads;
    struct socket* sockets[2];
    for (int i = 0; i < 2; i++) {
        ends[i].relay = relay.sides[i].address;
        relay.ends[i] = ends[i].socket.address;
        usrsctp_register_address(&ends[i]);
        threads.emplace_back([&, i] {
            char buffer[2048];
            while (!isDone) {
                if (const size_t size = ends[i].socket.Receive(buffer, sizeof buffer, 5))
                    usrsctp_conninput(&ends[i], buffer, size, 0);
            }
        });
        sockets[i] = usrsctp_socket(AF_CONN, SOCK_STREAM, IPPROTO_SCTP, ReceiveSctp, nullptr, 0, nullptr);
        const int size = 1 << 20;
        for (const int option : { SO_RCVBUF, SO_SNDBUF })
            usrsctp_setsockopt(sockets[i], SOL_SOCKET, option, &size, sizeof size);
        sockaddr_conn own = PlaceOf(ends[i]);
        usrsctp_bind(sockets[i], reinterpret_cast<sockaddr*>(&own), sizeof own);
    }
    relay.Start();
    s_sctpReceived = 0;
    usrsctp_listen(sockets[1], 1);
    sockaddr_conn server = PlaceOf(ends[0]); // each end knows the other by its own address
    usrsctp_connect(sockets[0], reinterpret_cast<sockaddr*>(&server), sizeof server);
    threads.emplace_back([&] {
        static const char message[kMessage] = {};
        while (!isDone) {
            if (usrsctp_sendv(sockets[0], message, kMessage, nullptr, 0, nullptr, 0, SCTP_SENDV_NOINFO, 0) < 0)
                std::this_thread::yield();
        }
    });
    const double rate = Measure([] { return s_sctpReceived.load(); });
    isDone = true;
    usrsctp_shutdown(sockets[0], SHUT_RDWR);
    for (struct socket* const socket : sockets)
        usrsctp_close(socket);
    for (std::thread& thread : threads)
        thread.join();
    for (SctpEnd& end : ends)
        usrsctp_deregister_address(&end);
    return rate;
}

// The time that a hundred megabytes would take.
void Flow(benchmark::State& state, double (*measure)(int lossPercent), int lossPercent)
{
    constexpr double kBytes = 1e8;
    if (!PageHeap::Get())
        PageHeap::Create();
    for (auto _ : state)
        state.SetIterationTime(kBytes / std::max(measure(lossPercent), 1.0));
    state.SetBytesProcessed(int64_t(kBytes));
    state.counters["goal"] = lossPercent ? 1.5 : 1;
}

} // namespace

static void Add(const char* name, double (*measure)(int lossPercent), int lossPercent)
{
    benchmark::RegisterBenchmark(name, Flow, measure, lossPercent)->Iterations(1)->UseManualTime();
}

static const bool s_isAdded = [] {
    Add("Flow", MeasureRtmfp, 0);
    Add("Flow/reference", MeasureSctp, 0);
    Add("FlowWithLosses", MeasureRtmfp, 2);
    Add("FlowWithLosses/reference", MeasureSctp, 2);
    return true;
}();
