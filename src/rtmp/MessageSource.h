#pragma once

#include "memory/TCMessage.h"

#include <memory>

// Where a connection takes its outgoing messages from. Any thread may ask.
class MessageSource {
public:
    virtual std::unique_ptr<TCMessage> PopNext() = 0; // null when there is none
    virtual bool IsEmpty() = 0;

protected:
    ~MessageSource() = default;
};
