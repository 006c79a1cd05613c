#pragma once

#include <cstdint>

// How many pictures of a camera a line takes, so that they don't stand in front of what people say.
//
// A picture is made only when those before it have had the time that their size takes at the rate that holds now.
// That is the camera's bandwidth, and less as soon as pictures wait to leave: then the line is full, and what is said
// is late as well. From there it rises again, little by little.
class PictureBudget {
public:
    // Whether one more may be made. bandwidth: bytes a second, 0 for any number. waitMs: how long ago the oldest
    // picture was made that hasn't wholly left; 0: all have.
    bool HasRoom(uint64_t now, uint32_t bandwidth, uint32_t waitMs);
    void Note(uint64_t now, uint32_t bytes); // one was made
    // Bytes a second that the line takes; 0: as many as the camera may send.
    uint32_t LineRate() const { return uint32_t(m_lineRate); }

private:
    void FollowLine(uint64_t now, uint32_t bandwidth, uint32_t waitMs);

    double m_lineRate = 0;
    double m_rate = 0;      // that holds; 0: none
    double m_usedRate = 0;  // over the last seconds
    double m_paidMs = 0;    // until when the pictures that were made use it up
    uint64_t m_notedMs = 0; // when the last was made
    uint64_t m_askedMs = 0;
    uint64_t m_changedMs = 0; // the line's rate
    uint64_t m_heldMs = 0;    // since then: for how long the line was busy when there was time for a picture
};
