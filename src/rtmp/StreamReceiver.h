#pragma once

#include "memory/TCMessage.h"

#include <memory>

// Takes the sound, pictures and data that a server sends for one stream.
class StreamReceiver {
public:
    virtual ~StreamReceiver() = default;
    // On the connection's thread or the main one, never on both at once.
    virtual void OnMedia(std::unique_ptr<TCMessage> message) = 0;
};
