/*
 * Listens on a loopback port that the system picks and serves connections on a thread of its own,
 * one at a time. The constructor returns with the port known and the socket listening, so a client
 * may connect at once. The destructor ends the loop and waits for a connection that is still being
 * served, so the given function has to return by itself.
 */
#pragma once

#include <arpa/inet.h>
#include <functional>
#include <string>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

// A server for tests: hands one connection after the other to a function, on a port of
// its own of this machine.
class TestServer {
public:
    explicit TestServer(std::function<void(int socket)> serve)
        : m_listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))
    {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t length = sizeof address;
        bind(m_listener, reinterpret_cast<sockaddr*>(&address), length);
        listen(m_listener, 10);
        getsockname(m_listener, reinterpret_cast<sockaddr*>(&address), &length);
        port = ntohs(address.sin_port);
        m_thread = std::thread([this, serve] {
            for (int connection; (connection = accept(m_listener, nullptr, nullptr)) >= 0;) {
                serve(connection);
                // Closed here for every connection, so the function must not close it too.
                close(connection);
            }
        });
    }
    ~TestServer()
    {
        // Makes the waiting accept fail, which ends the loop; closing alone would not wake the
        // thread. The descriptor is closed after the join, when nobody uses it any more.
        shutdown(m_listener, SHUT_RDWR);
        m_thread.join();
        close(m_listener);
    }

    // What the client sends up to and with the end.
    static std::string ReadUntil(int socket, const std::string& end)
    {
        std::string all;
        // Goes byte by byte so that nothing behind the end is taken from the next reader. If the
        // client closes early, the result is what came until then.
        for (char c; all.find(end) == std::string::npos && recv(socket, &c, 1, 0) == 1;)
            all += c;
        return all;
    }
    static void Send(int socket, const std::string& text)
    {
        // send may take just a part, so the rest is offered again; an error ends it silently.
        for (size_t done = 0; done < text.size();) {
            const ssize_t sent = send(socket, text.data() + done, text.size() - done, MSG_NOSIGNAL);
            if (sent <= 0)
                return;
            done += size_t(sent);
        }
    }

    uint16_t port;

private:
    int m_listener;
    std::thread m_thread;
};
