#pragma once

#include "platform/net/TestServer.h"
#include "tools/moviemaker/MovieMaker.h"

#include <map>

// Another site for tests: a server with a few files.
class MovieServer {
public:
    explicit MovieServer(std::map<std::string, Bytes> files)
        : m_files(std::move(files))
        , m_server([this](int socket) { Serve(socket); })
    {
    }
    std::string Url(const std::string& path) const
    {
        return "http://127.0.0.1:" + std::to_string(m_server.port) + path;
    }

private:
    void Serve(int socket) const
    {
        const std::string request = TestServer::ReadUntil(socket, "\r\n\r\n");
        const size_t begin = request.find(' ') + 1;
        const auto file = m_files.find(request.substr(begin, request.find_first_of(" ?", begin) - begin));
        if (file == m_files.end()) {
            TestServer::Send(socket, "HTTP/1.0 404 Not Found\r\nContent-Length: 0\r\n\r\n");
            return;
        }
        const std::string body(file->second.begin(), file->second.end());
        TestServer::Send(
            socket, "HTTP/1.0 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
    }

    const std::map<std::string, Bytes> m_files;
    const TestServer m_server;
};
