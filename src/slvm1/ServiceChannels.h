#pragma once

#include "net/SocketDialer.h"

#include <map>
#include <string>
#include <string_view>

// Links of scripts to services on the user's own machine, one for a port: texts that end
// with a zero byte go there and back.
class ServiceChannels {
public:
    bool Open(int port); // false when it is open already
    // Waits for the answer. A link that fails is closed.
    std::string Ask(int port, std::string_view question);
    bool Close(int port) { return m_links.erase(port) != 0; }

private:
    std::map<int, SocketDialer> m_links;
};
