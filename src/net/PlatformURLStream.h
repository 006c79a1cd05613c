#pragma once

#include "host/runtime/PlatformThread.h"
#include "memory/Locks.h"

#include <cstdint>
#include <memory>
#include <string>

class CorePlayer;
class URLStreamRequest;

// What goes to one server. A redirect makes another.
struct URLStreamHop {
    std::string host;
    uint16_t port = 80;
    bool secure = false;
    std::string method;
    std::string path; // with the query
    std::string headers;
    std::string body;
};

// The network side of one request: a thread of its own talks to the server and hands
// what arrives to the main thread. It outlives the request when that is cancelled, and
// then says nothing more.
class PlatformURLStream : public std::enable_shared_from_this<PlatformURLStream> {
public:
    enum class Event { opened, length, data, complete, failed, redirect, headers, status };

    PlatformURLStream(CorePlayer* player, URLStreamRequest* owner);

    // On the main thread.
    bool Start(const URLStreamHop& hop, bool followRedirects, bool readsErrors);
    void Redirect(const URLStreamHop& hop); // goes on there after Event::redirect
    void Detach();

private:
    class Message;
    enum class Outcome { ended, redirected };

    static void ThreadEntry(void* stream);
    void Run();
    Outcome Fetch(const URLStreamHop& hop);
    Outcome ReadAnswer(void* request);
    void ReadBody(void* request, int status);
    bool Post(Event event, int64_t number = 0, std::string bytes = {});
    bool TakeNextHop(URLStreamHop& hop);
    bool SetOpenRequest(void* request);

    URLStreamRequest* m_owner; // for the main thread only
    bool m_followRedirects = true;
    bool m_readsErrors = true; // the body of a failure is of use

    CriticalSectionLock m_lock; // guards the rest
    PlatformCondition m_changed;
    CorePlayer* m_player; // null once detached
    int m_unread = 0;     // messages that the main thread has yet to take
    bool m_hasHop = false;
    URLStreamHop m_hop;
    void* m_openRequest = nullptr; // closing it ends a waiting call
};
