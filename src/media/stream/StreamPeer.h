#pragma once

#include "media/playback/PeerAudience.h"
#include "rtmfp/PeerEvent.h"

#include <memory>
#include <string>

class RtmfpGroup;

// What a stream between programs has beside those of servers.
struct StreamPeer {
    enum class Role {
        publisher,  // sends to all peers that ask for its name
        player,     // asks another program
        subscriber, // stands for one that has asked
        group,      // plays or publishes in a group
    } role;
    PeerNames names;             // of the other end
    std::string name;            // published, or asked for; with a slash in front
    PeerAudience::Wishes wishes; // of a subscriber
    bool hasLeft = false;        // the other end
    // Whose audience a subscriber belongs to; null: nobody publishes what it wants.
    std::shared_ptr<StreamPublisher> source;
    std::string peerId;                // that a player asks
    std::string specifier;             // of a group
    std::shared_ptr<RtmfpGroup> group; // null before it has been joined
    struct {
        std::string name;  // empty: nothing
        bool publishes;    // else it plays
    } wish;                // asked of a group before that
    bool isWaiting = true; // for the person to allow it, whatever its role
};
