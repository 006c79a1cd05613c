#include "platform/net/FtpTransfer.h"

#include <cstdio>
#include <cstdlib>

constexpr int kConnectMs = 60000;
constexpr size_t kMaxReplyBytes = 65536;

void FtpTransfer::Abort()
{
    m_control.Abort();
    m_data.Abort();
}

NetTransport::Error FtpTransfer::LastError() const
{
    return m_control.LastError() != NetTransport::Error::none ? m_control.LastError() : m_data.LastError();
}

bool FtpTransfer::Send(const std::string& command)
{
    return m_control.Write((command + "\r\n").data(), command.size() + 2);
}

// The number of a reply, which may have several lines; 0 when there is none. The text is
// its last line.
int FtpTransfer::ReadReply(std::string& text)
{
    std::string first; // "230-" begins a reply that "230 " ends
    m_control.WaitAnew();
    for (size_t total = 0; total < kMaxReplyBytes;) {
        const size_t end = m_received.find('\n');
        if (end == std::string::npos) {
            char buffer[1024];
            const int count = m_control.Read(buffer, sizeof buffer);
            if (count <= 0 || m_received.size() > kMaxReplyBytes)
                return 0;
            m_received.append(buffer, size_t(count));
            continue;
        }
        text = m_received.substr(0, end);
        m_received.erase(0, end + 1);
        total += end + 1;
        const int number = text.size() > 3 ? atoi(text.substr(0, 3).c_str()) : 0;
        if (first.empty() && (number < 100 || number > 599))
            return 0;
        if (first.empty() && text[3] == '-')
            first = text.substr(0, 3) + " ";
        else if (first.empty() || text.compare(0, 4, first) == 0)
            return number;
    }
    return 0;
}

int FtpTransfer::Ask(const std::string& command, std::string& text)
{
    return Send(command) ? ReadReply(text) : 0;
}

// Whatever host the server names, the data comes from itself: it could point anywhere
// behind the user's firewall. The host's name won't do, since it may mean several machines.
bool FtpTransfer::OpenData()
{
    std::string text;
    unsigned port = 0, high = 0, low = 0;
    if (Ask("EPSV", text) == 229) {
        const size_t start = text.find("(|||");
        port = start == std::string::npos ? 0 : unsigned(atoi(text.c_str() + start + 4));
    } else if (Ask("PASV", text) == 227) {
        const size_t start = text.find('(');
        if (start != std::string::npos && sscanf(text.c_str() + start, "(%*u,%*u,%*u,%*u,%3u,%3u", &high, &low) == 2
            && high < 256 && low < 256)
            port = high << 8 | low;
    }
    return port > 0 && port < 65536 && m_data.Connect(m_control.PeerAddress(), uint16_t(port), kConnectMs);
}

bool FtpTransfer::Begin()
{
    std::string text;
    if (!m_control.Connect(m_host, m_port, kConnectMs) || ReadReply(text) != 220)
        return false;
    int reply = Ask("USER anonymous", text);
    if (reply == 331)
        reply = Ask("PASS anonymous@", text);
    if (reply != 230 || Ask("TYPE I", text) != 200 || !OpenData())
        return false;
    reply = Ask("RETR " + m_path, text);
    return reply == 125 || reply == 150;
}

int FtpTransfer::Read(char* buffer, int length)
{
    if (m_state == kNew)
        m_state = Begin() ? kOpen : kFailed;
    if (m_state != kOpen || length <= 0)
        return m_state == kFailed ? -1 : 0;
    m_data.WaitAnew();
    const int count = m_data.Read(buffer, length);
    if (count > 0)
        return count;
    // Only the server knows whether that was the whole file.
    std::string text;
    m_state = count == 0 && ReadReply(text) / 100 == 2 ? kEnded : kFailed;
    return m_state == kEnded ? 0 : -1;
}
