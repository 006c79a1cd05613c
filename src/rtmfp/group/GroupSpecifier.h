#pragma once

#include "rtmfp/RtmfpWire.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// What only a member can say, and only of itself. Whoever knows the group's ID may enter, so that is told to nobody.
std::string ProofOfMember(const std::string& groupId, const std::string& peerId);

// What a text like "G:0100010e..." says of a group: its name, what its members may do in it,
// and where the first ones are found.
class GroupSpecifier {
public:
    // 0: it is none; 2: its members talk through their server only; else 1.
    static int Classify(const char* text);

    explicit GroupSpecifier(std::string_view text);
    bool IsGood() const { return !id.empty(); }

    std::string id; // 32 bytes, the same for all that mean this group
    bool hasRouting = false;
    bool hasMulticast = false; // streams
    bool hasReplication = false;
    bool hasPosting = false;
    bool hasServerChannel = false; // the server knows its members
    bool isWithoutPeers = false;
    bool mayPublish = true; // false for members that lack the password
    bool mayPost = true;
    std::vector<std::string> peerIds; // 32 bytes each
    std::vector<RtmfpAddress> multicastAddresses;

private:
    bool ReadOptions(std::string_view bytes);
    void Take(const RtmfpOption& option);
};
