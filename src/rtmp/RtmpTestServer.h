#pragma once

#include "platform/net/TestIdentity.h"
#include "platform/net/TestServer.h"

#include <algorithm>
#include <atomic>
#include <string>

// Answers the handshake, says what it was told to, and keeps what it hears until the
// client goes. Its fields are good once Wait has returned.
class RtmpTestServer {
public:
    struct Script {
        std::string wire;                       // after the handshake
        char version = 3;                       // 0: says nothing at all
        const TestIdentity* identity = nullptr; // speaks TLS with it
    };

    explicit RtmpTestServer(Script script)
        : m_script(std::move(script))
        , m_server([this](int socket) { Accept(socket); })
    {
    }

    uint16_t Port() const { return m_server.port; }
    void Wait() { m_isDone.wait(false); } // for the client to go

    std::string hello;    // 1537 bytes
    std::string echo;     // 1536 bytes
    std::string received; // the chunks

private:
    struct Line {
        int socket;
        SSL* session;

        std::string Read(size_t count) const
        {
            std::string all;
            char part[4096];
            while (all.size() < count) {
                const size_t wanted = std::min(count - all.size(), sizeof part);
                const ssize_t got = session ? SSL_read(session, part, int(wanted)) : recv(socket, part, wanted, 0);
                if (got <= 0)
                    break;
                all.append(part, size_t(got));
            }
            return all;
        }
        void Send(const std::string& bytes) const
        {
            if (session)
                SSL_write(session, bytes.data(), int(bytes.size()));
            else
                TestServer::Send(socket, bytes);
        }
    };

    void Accept(int socket)
    {
        if (m_script.identity)
            m_script.identity->Serve(socket, [&](SSL* session) { Serve({ socket, session }); });
        else
            Serve({ socket, nullptr });
        m_isDone = true;
        m_isDone.notify_all();
    }

    void Serve(const Line& line)
    {
        hello = line.Read(1537);
        if (m_script.version && hello.size() == 1537) {
            // In two pieces that end nowhere in particular, the last with the first chunks.
            const std::string all = m_script.version + std::string(1536, 's') + hello.substr(1) + m_script.wire;
            line.Send(all.substr(0, 2000));
            echo = line.Read(1536);
            line.Send(all.substr(2000));
        }
        received = line.Read(SIZE_MAX);
    }

    const Script m_script;
    std::atomic<bool> m_isDone = false;
    TestServer m_server; // last: its thread uses the others
};
