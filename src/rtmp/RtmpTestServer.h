#pragma once

#include "platform/net/TestIdentity.h"
#include "platform/net/TestServer.h"
#include "rtmp/RtmpHandshake.h"

#include <SecretChannels.h>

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
        std::string lastWord = {};              // once it has heard that, it goes
        const TestIdentity* identity = nullptr; // speaks TLS with it
        enum { kPlain, kEncrypted, kWrongProof } secrecy = kPlain;
    };

    explicit RtmpTestServer(Script script)
        : m_script(std::move(script))
        , m_server([this](int socket) { Accept(socket); })
    {
    }

    uint16_t Port() const { return m_server.port; }
    void Wait() { m_isDone.wait(false); } // for the client to go

    std::string hello;     // 1537 bytes
    std::string echo;      // 1536 bytes
    std::string received;  // the chunks
    bool isProved = false; // the client has the secret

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

    void ServeEncrypted(const Line& line)
    {
        hello = line.Read(1537);
        if (hello.size() != 1537 || hello[0] != 6)
            return;
        const KeyAgreement agreement;
        std::string part(1536, 's');
        agreement.GetPublic(reinterpret_cast<uint8_t*>(part.data()) + 8);
        const std::string secret = agreement.SharedSecret(reinterpret_cast<const uint8_t*>(hello.data()) + 9);
        std::string proof = MakeRtmpProof(secret, hello.substr(1));
        proof[31] = char(proof[31] ^ (m_script.secrecy == Script::kWrongProof));
        const RtmpSecrets secrets = MakeRtmpSecrets(secret, hello.substr(9), part.substr(8));
        std::string wire = m_script.wire;
        AesCounterStream(secrets.server, secrets.server + 16)
            .Apply(reinterpret_cast<uint8_t*>(wire.data()), wire.size());
        line.Send('\6' + part + proof + wire);
        echo = line.Read(1536);
        isProved = echo.substr(0, 32) == MakeRtmpProof(secret, part).substr(0, 32);
        received = line.Read(SIZE_MAX);
        AesCounterStream(secrets.client, secrets.client + 16)
            .Apply(reinterpret_cast<uint8_t*>(received.data()), received.size());
    }

    void Serve(const Line& line)
    {
        if (m_script.secrecy != Script::kPlain)
            return ServeEncrypted(line);
        hello = line.Read(1537);
        if (m_script.version && hello.size() == 1537) {
            // In two pieces that end nowhere in particular, the last with the first chunks.
            const std::string all = m_script.version + std::string(1536, 's') + hello.substr(1) + m_script.wire;
            line.Send(all.substr(0, 2000));
            echo = line.Read(1536);
            line.Send(all.substr(2000));
        }
        const bool staysOn = m_script.lastWord.empty();
        for (std::string more = "?"; !more.empty() && (staysOn || !received.ends_with(m_script.lastWord));)
            received += more = line.Read(staysOn ? SIZE_MAX : 1);
    }

    const Script m_script;
    std::atomic<bool> m_isDone = false;
    TestServer m_server; // last: its thread uses the others
};
