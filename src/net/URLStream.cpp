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

// "a%20b" names the file "a b".
static CharString FileNameOf(const char* path)
{
    const auto digit = [](char c) {
        const char lower = ToLowerAscii(c);
        return c >= '0' && c <= '9' ? c - '0' : lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
    };
    CharString name;
    for (; *path; path++) {
        const int high = *path == '%' ? digit(path[1]) : -1;
        const int low = high >= 0 ? digit(path[2]) : -1;
        if (low < 0) {
            name.AppendChar(*path);
        } else if (high || low) {
            name.AppendChar(char(high << 4 | low));
            path += 2;
        }
    }
    return name;
}

// Local files only, read whole.
bool URLStreamRequest::Open(const URLStreamParams& given)
{
    URLLoadListener* listener = given.listener;
    std::ifstream file(FileNameOf(given.url.path.Text()).Text(), std::ios::binary);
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
