#pragma once

#include "net/HttpConnection.h"
#include "rtmp/RtmpConnectParams.h"
#include "rtmp/RtmpTransport.h"

#include <string>

// Carries a connection's bytes in the bodies of HTTP requests, one request at a time, for
// networks that let nothing else through. What waits goes out with the next read, which
// lasts as long as the server takes to answer.
class RtmptTunnel : public RtmpTransport {
public:
    using Options = TunnelOptions;

    explicit RtmptTunnel(Options options);

    bool Connect(const char* host, uint16_t port, uint32_t timeoutMs) override;
    int Read(void* buffer, uint32_t count, uint32_t waitMs, bool untilWritable = false) override;
    bool Write(const void* bytes, uint32_t count) override;
    bool IsWritable() override;
    void Finish() override;
    void Close() override;

private:
    bool Post(const char* command, const std::string& body, std::string& answer);
    bool Exchange(const char* command, const std::string& body);
    bool SendWaiting();

    ThreadEvents m_events;
    HttpConnection m_http;
    std::string m_headers;
    const bool m_combinesPackets;
    const bool m_isSecure;
    std::string m_session;
    uint32_t m_requests = 0; // of the session
    std::string m_out;       // waits for a request
    std::string m_in;        // came with an answer
    size_t m_inTaken = 0;
    uint64_t m_nextPoll = 0;
};
