#include "net/URLWorkers.h"

#include "host/runtime/PlatformThread.h"
#include "net/HttpConnection.h"
#include "net/PlatformURLStream.h"

#include <algorithm>
#include <chrono>
#include <semaphore>
#include <vector>

static constexpr std::chrono::seconds kPatience(5); // servers hang up at about that time

struct URLWorkers::Idle {
    CriticalSectionLock lock;
    std::vector<Worker*> workers;
    bool isClosed = false;
};

struct URLWorkers::Worker {
    static void ThreadEntry(void* worker)
    {
        const std::unique_ptr<Worker> self(static_cast<Worker*>(worker));
        do
            self->Work();
        while (self->WaitForMore());
    }
    void Work()
    {
        if (!connection || connection->IsAborted())
            connection.reset(new HttpConnection(nullptr, nullptr));
        stream->Run(*connection);
        stream.reset();
    }
    bool WaitForMore();

    std::shared_ptr<Idle> idle;
    std::shared_ptr<PlatformURLStream> stream; // under the lock, while idle
    std::string server;
    std::binary_semaphore wake { 0 }; // the fastest way to another thread
    std::unique_ptr<HttpConnection> connection;
};

bool URLWorkers::Worker::WaitForMore()
{
    {
        const LockGuard guard(idle->lock);
        if (idle->isClosed)
            return false;
        idle->workers.push_back(this);
    }
    const bool called = wake.try_acquire_for(kPatience);
    {
        const LockGuard guard(idle->lock);
        std::erase(idle->workers, this);
        if (!stream)
            return false;
    }
    if (!called) // the call comes just now
        wake.acquire();
    return true;
}

URLWorkers::URLWorkers()
    : m_idle(std::make_shared<Idle>())
{
}

URLWorkers::~URLWorkers()
{
    const LockGuard guard(m_idle->lock);
    m_idle->isClosed = true;
    for (Worker* worker : m_idle->workers)
        worker->wake.release();
}

bool URLWorkers::Start(std::shared_ptr<PlatformURLStream> stream, const std::string& server)
{
    {
        const LockGuard guard(m_idle->lock);
        std::vector<Worker*>& workers = m_idle->workers;
        auto chosen = std::find_if(
            workers.begin(), workers.end(), [&server](const Worker* worker) { return worker->server == server; });
        if (chosen == workers.end() && !workers.empty())
            chosen = workers.begin();
        if (chosen != workers.end()) {
            Worker* worker = *chosen;
            workers.erase(chosen);
            worker->stream = std::move(stream);
            worker->server = server;
            worker->wake.release();
            return true;
        }
    }
    Worker* worker = new Worker;
    worker->idle = m_idle;
    worker->stream = std::move(stream);
    worker->server = server;
    if (StartRawThread(Worker::ThreadEntry, worker))
        return true;
    delete worker;
    return false;
}
