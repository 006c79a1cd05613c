#include "net/URLWorkers.h"

#include "host/runtime/PlatformThread.h"
#include "net/HttpConnection.h"
#include "net/PlatformURLStream.h"

#include <algorithm>
#include <chrono>
#include <deque>
#include <map>
#include <optional>
#include <semaphore>
#include <vector>

static constexpr std::chrono::seconds kPatience(5); // servers hang up at about that time

struct URLWorkers::Job {
    std::shared_ptr<PlatformURLStream> stream;
    std::string server;
};

// Requests that share their limits.
struct URLWorkers::Lane {
    bool HasRoom(const std::string& server) const
    {
        const auto found = running.find(server);
        return count < kMaxRunning && (found == running.end() || found->second < kMaxOfServer);
    }
    void Begin(const std::string& server)
    {
        count++;
        running[server]++;
    }
    void End(const std::string& server)
    {
        count--;
        if (--running[server] == 0)
            running.erase(server);
    }
    std::optional<Job> TakeNext()
    {
        const auto next = std::ranges::find_if(waiting, [this](const Job& job) { return HasRoom(job.server); });
        if (next == waiting.end())
            return {};
        Job job = std::move(*next);
        waiting.erase(next);
        Begin(job.server);
        return job;
    }

    int count = 0;
    std::map<std::string, int> running; // by server
    std::deque<Job> waiting;
};

struct URLWorkers::Shared {
    Lane& LaneOf(const PlatformURLStream& stream) { return lanes[stream.isOfProgram]; }

    CriticalSectionLock lock; // guards the rest
    Lane lanes[2];
    std::vector<Worker*> idle;
    bool isClosed = false;
};

struct URLWorkers::Worker {
    static void ThreadEntry(void* worker)
    {
        const std::unique_ptr<Worker> self(static_cast<Worker*>(worker));
        do
            self->Work();
        while (self->TakeNext() || self->WaitForMore());
    }
    void Work()
    {
        if (!connection || connection->IsAborted())
            connection.reset(new HttpConnection(nullptr, nullptr));
        job.stream->Run(*connection);
    }
    bool TakeNext();
    bool WaitForMore();

    std::shared_ptr<Shared> shared;
    Job job;                          // under the lock, while idle
    std::binary_semaphore wake { 0 }; // the fastest way to another thread
    std::unique_ptr<HttpConnection> connection;
};

// The job is done; another of its kind may have waited for that.
bool URLWorkers::Worker::TakeNext()
{
    const std::shared_ptr<PlatformURLStream> done = std::move(job.stream); // may end with it, outside the lock
    const LockGuard guard(shared->lock);
    Lane& lane = shared->LaneOf(*done);
    lane.End(job.server);
    std::optional<Job> next = lane.TakeNext();
    if (next)
        job = std::move(*next);
    return next.has_value();
}

bool URLWorkers::Worker::WaitForMore()
{
    {
        const LockGuard guard(shared->lock);
        if (shared->isClosed)
            return false;
        shared->idle.push_back(this);
    }
    const bool called = wake.try_acquire_for(kPatience);
    {
        const LockGuard guard(shared->lock);
        std::erase(shared->idle, this);
        if (!job.stream)
            return false;
    }
    if (!called) // the call comes just now
        wake.acquire();
    return true;
}

URLWorkers::URLWorkers()
    : m_shared(std::make_shared<Shared>())
{
}

URLWorkers::~URLWorkers()
{
    std::deque<Job> dropped[2]; // ends outside the lock
    const LockGuard guard(m_shared->lock);
    m_shared->isClosed = true;
    for (int i = 0; i < 2; i++)
        dropped[i].swap(m_shared->lanes[i].waiting);
    for (Worker* worker : m_shared->idle)
        worker->wake.release();
}

bool URLWorkers::Start(std::shared_ptr<PlatformURLStream> stream, const std::string& server)
{
    Job job { std::move(stream), server };
    Lane& lane = m_shared->LaneOf(*job.stream);
    {
        const LockGuard guard(m_shared->lock);
        if (!lane.HasRoom(server)) {
            lane.waiting.push_back(std::move(job));
            return true;
        }
        lane.Begin(server);
        std::vector<Worker*>& idle = m_shared->idle;
        auto chosen
            = std::ranges::find_if(idle, [&server](const Worker* worker) { return worker->job.server == server; });
        if (chosen == idle.end() && !idle.empty())
            chosen = idle.begin();
        if (chosen != idle.end()) {
            Worker* worker = *chosen;
            idle.erase(chosen);
            worker->job = std::move(job);
            worker->wake.release();
            return true;
        }
    }
    Worker* worker = new Worker;
    worker->shared = m_shared;
    worker->job = std::move(job);
    if (StartRawThread(Worker::ThreadEntry, worker))
        return true;
    delete worker;
    const LockGuard guard(m_shared->lock);
    lane.End(server);
    return false;
}
