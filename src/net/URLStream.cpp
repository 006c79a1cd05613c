#include "net/URLStream.h"

#include "net/HttpHeaders.h"
#include "player/CorePlayer.h"

#include <cstring>
#include <fstream>
#include <vector>

URLStreamRequest::~URLStreamRequest()
{
    Cancel();
    m_player->ForgetStreamRequest(this);
}

void URLStreamRequest::Cancel()
{
    m_cancelled = true;
}

// Local files only, read whole.
bool URLStreamRequest::Open(const URLStreamParams& given)
{
    URLLoadListener* listener = given.listener;
    std::ifstream file(given.url.path.Text(), std::ios::binary);
    if (given.url.kind != CrackedURL::kLocalFile || !file) {
        listener->OnFailure();
        return true;
    }
    const std::vector<char> bytes((std::istreambuf_iterator<char>(file)), {});
    listener->OnOpen();
    listener->OnLength(int64_t(bytes.size()));
    for (size_t done = 0; done < bytes.size() && !m_cancelled;) {
        const size_t part = std::min<size_t>(65536, bytes.size() - done);
        listener->OnData(reinterpret_cast<const uint8_t*>(bytes.data()) + done, uint32_t(part));
        done += part;
    }
    if (!m_cancelled)
        listener->OnComplete();
    return true;
}

uint32_t DescribeHeaders(const HttpHeaders& headers)
{
    const char* disposition = headers.Find("Content-Disposition");
    return disposition && strstr(disposition, "attachment") ? 1 : 0;
}
