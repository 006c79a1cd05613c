#pragma once

#include <cstdint>
#include <string>

// Something that a member of a group hears of.
struct GroupEvent {
    enum Kind {
        neighborCame,
        neighborWent,
        posting,     // id, value
        sentTo,      // id: the address of the neighbour it came from; value; isOwn
        coverage,    // this member answers for other addresses than before
        wanted,      // index, requestId: a neighbour wants an object
        askedFor,    // index: a neighbour is asked for an object
        received,    // index, value, from: whether it can be read decides the listener
        notReceived, // index
        published,   // id: a stream's name
        unpublished, // likewise
    } kind;
    std::string id;    // a peer's, a message's or an address, as text
    std::string value; // as it came
    double index = 0;
    uint32_t requestId = 0;
    bool isOwn = false;
    std::string from = {}; // the neighbour that caused it, 32 bytes; empty: nobody else
};
