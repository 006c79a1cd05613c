#pragma once

#include "platform/net/NetTransport.h"

#include <cstdint>
#include <string>

// Fetches one file from an FTP server, without a login. One thread uses it; only Abort
// comes from others. The first Read makes the connection.
class FtpTransfer {
public:
    FtpTransfer(std::string host, uint16_t port, std::string path)
        : m_host(std::move(host))
        , m_port(port)
        , m_path(std::move(path))
    {
    }

    int Read(char* buffer, int length); // 0 at the end, -1 after a failure
    void Abort();
    NetTransport::Error LastError() const;

private:
    bool Begin();
    bool OpenData();
    bool Send(const std::string& command);
    int ReadReply(std::string& text);
    int Ask(const std::string& command, std::string& text);

    const std::string m_host;
    const uint16_t m_port;
    const std::string m_path;
    NetTransport m_control;
    NetTransport m_data;
    std::string m_received; // of the control connection, not yet used
    enum { kNew, kOpen, kEnded, kFailed } m_state = kNew;
};
