#pragma once

#include "memory/Locks.h"
#include "memory/TCMessage.h"

#include <map>
#include <memory>
#include <vector>

class StreamPublisher;

// The programs that a stream is sent to without a server between. Any thread.
class PeerAudience {
public:
    // What one of them has asked for.
    struct Wishes {
        bool hasAudio = true;
        bool hasVideo = true;
        bool isPaused = false;
    };

    void Add(std::shared_ptr<StreamPublisher> listener, const Wishes& wishes); // or changes its wishes
    void Remove(const StreamPublisher* listener);
    void Send(const TCMessage& message);
    bool IsEmpty();

private:
    struct Listener {
        std::shared_ptr<StreamPublisher> channels;
        Wishes wishes;
        bool waitsForKey = true;
    };

    static bool Wants(Listener& listener, const TCMessage& message, bool isHeader);

    CriticalSectionLock m_lock;
    std::vector<Listener> m_listeners;
    // What decoders must have first, by its type: it is sent only once.
    std::map<int, std::unique_ptr<TCMessage>> m_headers;
};
