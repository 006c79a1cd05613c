#pragma once

#include <cstdint>
#include <string>

// The two ends of a session, as scripts see them: hexadecimal text.
struct PeerNames {
    std::string nearId, farId, nearNonce, farNonce;
    std::string place; // where peers on the same network reach this program; empty: unknown
};

// Something happened to a stream between programs.
struct PeerEvent {
    enum Kind { connected, failed, ended, asked } kind; // asked: by another program, which wants to play
    uint32_t streamId;
    PeerNames names;
};
