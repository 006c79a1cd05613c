#include "net/URLWorkers.h"

#include "host/runtime/PlatformThread.h"
#include "net/HttpConnection.h"
#include "net/PlatformURLStream.h"
#include "platform/net/SiteShares.h"

#include <algorithm>
#include <chrono>
#include <deque>
#include <iterator>
#include <map>
#include <optional>
#include <semaphore>
#include <utility>
#include <vector>

static constexpr std::chrono::seconds kPatience(5); // servers hang up at about that time

// Whose requests, and to which server.
using Destination = std::pair<const SecurityDomain*, std::string>;

// Requests that share their limits.
struct URLWorkers::Lane {
    using Jobs = std::deque<std::shared_ptr<PlatformURLStream>>; // by their numbers
    // What has yet to arrive at each server, by the numbers: only the first one is under way.
    using Sends = std::map<Destination, std::map<uint64_t, const PlatformURLStream*>>;

    bool HasRoomAtServer(const PlatformURLStream& stream) const
    {
        const auto found = running.find({ stream.site, stream.server });
        return (found == running.end() || found->second < kMaxOfServer) && IsItsTurn(stream);
    }
    bool IsItsTurn(const PlatformURLStream& stream) const
    {
        const auto found = stream.bodyBytes ? sends->find({ stream.site, stream.server }) : sends->end();
        return found == sends->end() || stream.number <= found->second.begin()->first;
    }
    // Servers that send a little now and then hold their turns for ever, so each site has a few that nobody can take.
    bool HasRoom(const PlatformURLStream& stream) const
    {
        constexpr int kAlways = 3;
        return (shares.Held(stream.site) < kAlways || !shares.FindGiver(stream.site)) && HasRoomAtServer(stream);
    }
    void Begin(PlatformURLStream& stream)
    {
        shares.Add(stream.site);
        running[{ stream.site, stream.server }]++;
        streams.push_back(&stream);
    }
    void End(PlatformURLStream& stream)
    {
        shares.Remove(stream.site);
        const auto found = running.find({ stream.site, stream.server });
        if (--found->second == 0)
            running.erase(found);
        std::erase(streams, &stream);
    }
    void Wait(std::shared_ptr<PlatformURLStream> stream)
    {
        Jobs& jobs = waiting[stream->site];
        auto place = jobs.end();
        while (place != jobs.begin() && place[-1]->number > stream->number)
            place--;
        jobs.insert(place, std::move(stream));
    }
    std::shared_ptr<PlatformURLStream> Take(Jobs& jobs, Jobs::iterator job)
    {
        std::shared_ptr<PlatformURLStream> stream = std::move(*job);
        jobs.erase(job);
        if (jobs.empty())
            waiting.erase(stream->site);
        return stream;
    }
    bool LacksRoom() const
    {
        return std::ranges::any_of(waiting, [this](const auto& site) {
            return std::ranges::any_of(site.second, [this](const auto& job) { return IsItsTurn(*job); });
        });
    }
    std::shared_ptr<PlatformURLStream> TakeWaiting(const PlatformURLStream& stream);
    std::shared_ptr<PlatformURLStream> TakeNext();
    PlatformURLStream* FindSilent() const;

    SiteShares<const SecurityDomain*> shares { kMaxRunning };
    std::map<Destination, int> running;
    std::vector<PlatformURLStream*> streams; // the same ones
    std::map<const SecurityDomain*, Jobs> waiting;
    const Sends* sends = nullptr; // of all lanes
};

// Null: it doesn't wait here.
std::shared_ptr<PlatformURLStream> URLWorkers::Lane::TakeWaiting(const PlatformURLStream& stream)
{
    const auto jobs = waiting.find(stream.site);
    if (jobs == waiting.end())
        return nullptr;
    const auto found = std::ranges::find(jobs->second, &stream, [](const auto& job) { return job.get(); });
    return found == jobs->second.end() ? nullptr : Take(jobs->second, found);
}

// Of the site that has least, and of several such the one that waits longest.
std::shared_ptr<PlatformURLStream> URLWorkers::Lane::TakeNext()
{
    Jobs* from = nullptr;
    Jobs::iterator next;
    const auto order = [this](const auto& job) { return std::pair(shares.Held(job->site), job->number); };
    for (auto& [site, jobs] : waiting) {
        const auto first = std::ranges::find_if(jobs, [this](const auto& job) { return HasRoom(*job); });
        if (first == jobs.end() || (from && order(*next) < order(*first)))
            continue;
        from = &jobs;
        next = first;
    }
    if (!from)
        return nullptr;
    std::shared_ptr<PlatformURLStream> stream = Take(*from, next);
    stream->NoteSending();
    Begin(*stream);
    return stream;
}

// Of the site that has to give something back to one that waits: the request that has heard nothing for longest.
PlatformURLStream* URLWorkers::Lane::FindSilent() const
{
    if (std::ranges::any_of(streams, &PlatformURLStream::IsGivingWay))
        return nullptr; // there is room in a moment
    for (const auto& [site, jobs] : waiting) {
        const auto giver = shares.FindGiver(site);
        if (!giver || *giver == site
            || std::ranges::none_of(jobs, [this](const auto& job) { return HasRoomAtServer(*job); }))
            continue;
        PlatformURLStream* longest = nullptr;
        for (PlatformURLStream* const stream : streams) {
            if (stream->site == *giver && stream->MayGiveWay() && (!longest || stream->MovedMs() < longest->MovedMs()))
                longest = stream;
        }
        if (longest)
            return longest;
    }
    return nullptr;
}

struct URLWorkers::Shared {
    Shared()
    {
        for (Lane& lane : lanes)
            lane.sends = &sends;
    }
    // The opened movie never waits for guests: its site has a lane of its own.
    Lane& LaneOf(const PlatformURLStream& stream)
    {
        return stream.isHeard ? lanes[stream.isOfProgram * 2 + (stream.site != nullptr)] : unheard;
    }
    void Await(const PlatformURLStream& stream)
    {
        if (stream.bodyBytes)
            sends[{ stream.site, stream.server }].emplace(stream.number, &stream);
    }
    void AwaitNoMore(const PlatformURLStream& stream)
    {
        const auto found = sends.find({ stream.site, stream.server });
        if (found != sends.end() && found->second.erase(stream.number) && found->second.empty())
            sends.erase(found);
    }

    CriticalSectionLock lock; // guards the rest
    Lane lanes[5];
    Lane& unheard = lanes[4];
    Lane::Sends sends;
    uint64_t lastNumber = 0;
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
        server = stream->server;
        stream->Run(*connection);
    }
    bool TakeNext();
    bool WaitForMore();

    std::shared_ptr<Shared> shared;
    std::shared_ptr<PlatformURLStream> stream; // under the lock, while idle
    std::string server;                        // that the connection may still lead to
    std::binary_semaphore wake { 0 };          // the fastest way to another thread
    std::unique_ptr<HttpConnection> connection;
};

// The job is done, or has given way; another of its kind may have waited for that.
bool URLWorkers::Worker::TakeNext()
{
    const std::shared_ptr<PlatformURLStream> done = std::move(stream); // may end with it, outside the lock
    const LockGuard guard(shared->lock);
    Lane& lane = shared->LaneOf(*done);
    lane.End(*done);
    if (done->WantsToBeginAgain()) {
        if (!done->bodyBytes)
            done->number = ++shared->lastNumber;
        lane.Wait(done);
    } else {
        shared->AwaitNoMore(*done);
    }
    stream = lane.TakeNext();
    for (Lane& other : shared->lanes) { // where something may have waited for it, too
        if (!stream)
            stream = other.TakeNext();
    }
    return stream != nullptr;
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
        if (!stream)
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
    const LockGuard guard(m_shared->lock);
    m_shared->isClosed = true;
    // What the page has handed over goes out soon, and no server is heard out.
    std::ranges::for_each(m_shared->lanes, [this](Lane& lane) { RunWaiting(lane); });
    Lane& unheard = m_shared->unheard;
    std::ranges::for_each(unheard.streams, &PlatformURLStream::EndSoon);
    for (auto& [site, jobs] : unheard.waiting)
        std::ranges::for_each(jobs, [](const auto& job) { job->EndSoon(); });
    for (Worker* worker : m_shared->idle)
        worker->wake.release();
}

// What has got a place. Under the lock.
bool URLWorkers::Run(std::shared_ptr<PlatformURLStream> stream)
{
    std::vector<Worker*>& idle = m_shared->idle;
    auto chosen = std::ranges::find(idle, stream->server, &Worker::server);
    if (chosen == idle.end() && !idle.empty())
        chosen = idle.begin();
    if (chosen != idle.end()) {
        Worker* worker = *chosen;
        idle.erase(chosen);
        worker->stream = std::move(stream);
        worker->wake.release();
        return true;
    }
    auto worker = std::make_unique<Worker>();
    worker->shared = m_shared;
    worker->stream = std::move(stream);
    if (!StartRawThread(Worker::ThreadEntry, worker.get()))
        return false;
    static_cast<void>(worker.release()); // the thread's
    return true;
}

// As places have become free. Under the lock.
void URLWorkers::RunWaiting(Lane& lane)
{
    while (const std::shared_ptr<PlatformURLStream> next = lane.TakeNext()) {
        if (Run(next))
            continue;
        lane.End(*next);
        lane.Wait(next);
        return;
    }
}

bool URLWorkers::Start(const std::shared_ptr<PlatformURLStream>& stream)
{
    const LockGuard guard(m_shared->lock);
    stream->number = ++m_shared->lastNumber;
    stream->NoteSending();
    m_shared->Await(*stream);
    if (Enter(stream))
        return true;
    m_shared->AwaitNoMore(*stream);
    return false;
}

// Under the lock.
bool URLWorkers::Enter(const std::shared_ptr<PlatformURLStream>& stream)
{
    Lane& lane = m_shared->LaneOf(*stream);
    if (!lane.HasRoom(*stream)) {
        lane.Wait(stream);
        return true;
    }
    stream->NoteSending();
    lane.Begin(*stream);
    if (Run(stream))
        return true;
    lane.End(*stream);
    return false;
}

void URLWorkers::LetLeave(PlatformURLStream& stream)
{
    const LockGuard guard(m_shared->lock);
    Lane& lane = m_shared->LaneOf(stream);
    Lane& unheard = m_shared->unheard;
    if (&lane == &unheard)
        return;
    if (const std::shared_ptr<PlatformURLStream> waiting = lane.TakeWaiting(stream)) {
        stream.isHeard = false;
        if (!Enter(waiting))
            unheard.Wait(waiting);
    } else if (std::ranges::find(lane.streams, &stream) != lane.streams.end()) {
        if (unheard.shares.FindGiver(stream.site)) { // else all that wait would run at once, as each makes room
            stream.EndSoon();
            return;
        }
        lane.End(stream);
        stream.isHeard = false;
        unheard.Begin(stream);
        RunWaiting(lane);
    }
}

void URLWorkers::Service()
{
    std::vector<std::shared_ptr<PlatformURLStream>> silent; // told outside the lock
    {
        const LockGuard guard(m_shared->lock);
        for (Lane& lane : m_shared->lanes) {
            RunWaiting(lane);
            if (&lane == &m_shared->unheard && lane.LacksRoom())
                std::ranges::for_each(lane.streams, &PlatformURLStream::EndSoon);
            if (PlatformURLStream* const found = lane.FindSilent())
                silent.push_back(found->shared_from_this());
        }
        // Nothing waits for ever for the one before.
        for (auto each = m_shared->sends.begin(); each != m_shared->sends.end();) {
            auto& streams = each->second;
            if (!streams.begin()->second->IsArriving())
                streams.erase(streams.begin());
            each = streams.empty() ? m_shared->sends.erase(each) : std::next(each);
        }
    }
    for (const auto& stream : silent)
        stream->GiveWay();
}
