#include "net/URLWorkers.h"

#include "host/runtime/PlatformThread.h"
#include "net/HttpConnection.h"
#include "net/PlatformURLStream.h"
#include "platform/net/SiteShares.h"

#include <algorithm>
#include <chrono>
#include <deque>
#include <map>
#include <optional>
#include <semaphore>
#include <utility>
#include <vector>

static constexpr std::chrono::seconds kPatience(5); // servers hang up at about that time

struct URLWorkers::Job {
    std::shared_ptr<PlatformURLStream> stream;
    std::string server;
    const SecurityDomain* site; // for which it is done; the stream may be gone before
};

// Requests that share their limits.
struct URLWorkers::Lane {
    bool HasRoom(const Job& job) const
    {
        const auto found = running.find({ job.site, job.server });
        return !shares.FindGiver(job.site) && (found == running.end() || found->second < kMaxOfServer);
    }
    void Begin(const Job& job)
    {
        shares.Add(job.site);
        running[{ job.site, job.server }]++;
    }
    void End(const Job& job)
    {
        shares.Remove(job.site);
        const auto found = running.find({ job.site, job.server });
        if (--found->second == 0)
            running.erase(found);
    }
    std::optional<Job> TakeNext()
    {
        const auto next = std::ranges::find_if(waiting, [this](const Job& job) { return HasRoom(job); });
        if (next == waiting.end())
            return {};
        Job job = std::move(*next);
        waiting.erase(next);
        Begin(job);
        return job;
    }

    SiteShares<const SecurityDomain*> shares { kMaxRunning };
    std::map<std::pair<const SecurityDomain*, std::string>, int> running; // by site and server
    std::deque<Job> waiting;
};

struct URLWorkers::Shared {
    // What is under way can't give way, so the opened movie's site has a lane of its own.
    Lane& LaneOf(const PlatformURLStream& stream) { return lanes[stream.isOfProgram][stream.site != nullptr]; }

    CriticalSectionLock lock; // guards the rest
    Lane lanes[2][2];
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
    lane.End(job);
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
    std::vector<std::deque<Job>> dropped; // ends outside the lock
    const LockGuard guard(m_shared->lock);
    m_shared->isClosed = true;
    for (auto& kind : m_shared->lanes) {
        for (Lane& lane : kind)
            dropped.push_back(std::exchange(lane.waiting, {}));
    }
    for (Worker* worker : m_shared->idle)
        worker->wake.release();
}

bool URLWorkers::Start(std::shared_ptr<PlatformURLStream> stream, const std::string& server)
{
    Lane& lane = m_shared->LaneOf(*stream);
    const SecurityDomain* const site = stream->site;
    Job job { std::move(stream), server, site };
    {
        const LockGuard guard(m_shared->lock);
        if (!lane.HasRoom(job)) {
            lane.waiting.push_back(std::move(job));
            return true;
        }
        lane.Begin(job);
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
    lane.End({ nullptr, server, site });
    return false;
}
