#include "tools/meetingserver/ScreenPicture.h"

#include "memory/MessageNumbers.h"

static constexpr char kWhole = kKeyFrame << 4; // in the first byte, with the codec
static constexpr size_t kSizes = 4;            // bytes
static constexpr size_t kLength = 2;
static constexpr size_t kMostBytes = 15 << 20; // a message holds no more; beyond, pieces stay empty until they change
static const std::string kUnchanged(kLength, '\0');

// Sides are in 12 bits, those of pieces in 4 above them: in units of 16 pixels, less one.
static size_t PiecesAlong(std::string_view side)
{
    const size_t bits = uint8_t(side[0]) << 8 | uint8_t(side[1]);
    const size_t piece = ((bits >> 12) + 1) * 16;
    return ((bits & 0xfff) + piece - 1) / piece;
}

bool ScreenPicture::Take(std::string_view video)
{
    if (video.size() < 1 + kSizes || (video[0] & 15) != kScreenVideo)
        return false;
    const std::string_view sizes = video.substr(1, kSizes);
    if (sizes != m_sizes) {
        m_sizes = sizes;
        m_count = PiecesAlong(sizes) * PiecesAlong(sizes.substr(2));
        m_pieces.clear();
        m_bytes = 0;
    }
    std::string_view rest = video.substr(1 + kSizes);
    for (size_t i = 0; i < m_count && rest.size() >= kLength; i++) {
        const size_t length = kLength + (uint8_t(rest[0]) << 8 | uint8_t(rest[1]));
        if (length > rest.size())
            break;
        if (i == m_pieces.size())
            m_pieces.push_back(kUnchanged);
        std::string& piece = m_pieces[i];
        if (length > kLength) { // else it hasn't changed
            m_bytes -= piece.size() - kLength;
            piece = m_bytes + length > kMostBytes ? kUnchanged : std::string(rest.substr(0, length));
            m_bytes += piece.size() - kLength;
        }
        rest.remove_prefix(length);
    }
    return true;
}

std::string ScreenPicture::Whole() const
{
    if (m_sizes.empty())
        return {};
    std::string video = char(kWhole | kScreenVideo) + m_sizes;
    for (const std::string& piece : m_pieces)
        video += piece;
    return video.append((m_count - m_pieces.size()) * kLength, '\0'); // all others are unchanged
}
