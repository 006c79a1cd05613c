#include "tools/meetingserver/LivePicture.h"

#include "memory/MessageNumbers.h"

static constexpr size_t kMostBytes = 4 << 20; // beyond, the next key frame is waited for
static constexpr size_t kOfEach = 1 << 10;    // beside what it holds: sending thousands takes long, too

void LivePicture::Take(std::string_view video, uint32_t time)
{
    if (video.empty())
        return;
    m_time = time;
    const bool isScreen = m_screen.Take(video), isKeyFrame = video[0] >> 4 == kKeyFrame;
    if (isScreen || isKeyFrame || m_bytes + video.size() > kMostBytes) {
        m_sinceKeyFrame.clear();
        m_bytes = 0;
    }
    if (isScreen || (!isKeyFrame && m_sinceKeyFrame.empty()))
        return;
    m_sinceKeyFrame.emplace_back(video);
    m_bytes += video.size() + kOfEach;
}

std::vector<std::string> LivePicture::Messages() const
{
    const std::string screen = m_screen.Whole();
    return !m_sinceKeyFrame.empty() || screen.empty() ? m_sinceKeyFrame : std::vector { screen };
}
