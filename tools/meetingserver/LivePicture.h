#pragma once

#include "tools/meetingserver/ScreenPicture.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// What a live stream shows now. A client that comes later, or had no room for some of its video,
// sees it at once: the next key frame may be long in coming.
class LivePicture {
public:
    void Take(std::string_view video, uint32_t time);
    std::vector<std::string> Messages() const; // the video that shows it; empty: nothing is known
    uint32_t Time() const { return m_time; }   // of the last video

private:
    ScreenPicture m_screen;
    std::vector<std::string> m_sinceKeyFrame; // with it; of anything but a screen
    size_t m_bytes = 0;                       // of them
    uint32_t m_time = 0;
};
