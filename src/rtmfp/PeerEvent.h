#pragma once

#include <cstdint>
#include <string>
#include <vector>

// The two ends of a session, as scripts see them: hexadecimal text.
struct PeerNames {
    std::string nearId, farId, nearNonce, farNonce;
    std::vector<std::string> places; // where peers on the same networks reach this program
};

// Something happened to a stream between programs.
struct PeerEvent {
    enum Kind { connected, failed, ended, asked } kind; // asked: by another program, which wants to play
    uint32_t streamId;
    PeerNames names;
};
