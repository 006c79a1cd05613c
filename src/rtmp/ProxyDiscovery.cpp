#include "rtmp/ProxyDiscovery.h"

#include "memory/CStrings.h"
#include "memory/TCMessage.h"
#include "net/CrackedURL.h"
#include "net/ForbiddenPorts.h"
#include "net/SocketDialer.h"
#include "net/WinsockSession.h"
#include "runtime/Clock.h"
#include "runtime/PlatformThread.h"

#include <algorithm>
#include <string_view>

static constexpr const char kMark[] = "ZPAD 1 ";
static constexpr size_t kMaxAnswer = 300;

bool IsLoopback(const std::string& host)
{
    return StrCmpNoCase(host.c_str(), "localhost") == 0 || host == "::1" || host == "[::1]" || host.starts_with("127.");
}

std::string MakeProxyQuestion(int zone, const std::string& uri)
{
    return kMark + std::to_string(zone) + ' ' + uri.substr(0, uri.find('?')) + '\0';
}

bool ParseProxyAnswer(const std::string& answer, ServerPlace& proxy)
{
    if (answer.size() > kMaxAnswer || !answer.starts_with(kMark) || !answer.ends_with('\0'))
        return false;
    const std::string place = answer.substr(sizeof kMark - 1, answer.size() - sizeof kMark);
    CrackedURL url;
    if (place.find_first_of("/@?#") != place.npos || !CrackURL(("rtmp://" + place + '/').c_str(), url) || !url.namesPort
        || url.port == 0 || IsForbiddenPort(url) || IsLoopback(url.host.Text()))
        return false;
    proxy = { url.host.Text(), uint16_t(url.port) };
    return true;
}

void TellOfProxy(TCMessage& connect)
{
    constexpr std::string_view kFlag("\0\4zpad\1", 7); // a member of that name, a truth value
    const std::string_view command(reinterpret_cast<const char*>(connect.Payload()), connect.Length());
    const size_t flag = command.find(kFlag);
    if (flag != command.npos && flag + kFlag.size() < command.size())
        connect.Payload()[flag + kFlag.size()] = 1;
}

bool DiscoverProxy(const RtmpConnectParams& params, ServerPlace& proxy)
{
    const SOCKET socket = WinsockSession::Start() ? WSASocketW(AF_INET, SOCK_DGRAM, 0, nullptr, 0, 0) : INVALID_SOCKET;
    if (socket == INVALID_SOCKET)
        return false;
    const int on = 1;
    DWORD doesNotWait = 1;
    ioctlsocket(socket, FIONBIO, &doesNotWait);
    setsockopt(socket, SOL_SOCKET, SO_BROADCAST, &on, sizeof on);
    sockaddr_in everybody = {};
    everybody.sin_family = AF_INET;
    everybody.sin_port = htons(params.zpadPort);
    everybody.sin_addr.s_addr = 0xffffffff;
    const std::string question = MakeProxyQuestion(params.zpadZone, params.uri);
    sendto(socket, question.data(), int(question.size()), 0, reinterpret_cast<const sockaddr*>(&everybody),
        sizeof everybody);

    bool isFound = false;
    const uint64_t end = GetClockMs() + uint64_t(std::clamp(params.zpadWait, 0, 10000));
    while (!isFound && GetClockMs() < end) {
        char answer[kMaxAnswer + 1];
        sockaddr_in from = {};
        int length = sizeof from;
        const int count = recvfrom(socket, answer, sizeof answer, 0, reinterpret_cast<sockaddr*>(&from), &length);
        if (count > 0)
            isFound
                = from.sin_port == everybody.sin_port && ParseProxyAnswer(std::string(answer, size_t(count)), proxy);
        else
            PlatformSleep(1);
    }
    closesocket(socket);
    return isFound;
}
