/*
 * Runs nginx as a child process for as long as the object lives. The constructor makes a temporary
 * folder, picks three ports, writes the certificates and the configuration, starts the program and
 * waits until it takes connections. Everything that nginx reads or writes lies in that folder,
 * which the destructor removes once the process has ended. Tests put content there with AddFile
 * and reach it through Url or SecureUrl.
 */
#pragma once

#include "platform/net/TrustedIdentity.h"

#include <arpa/inet.h>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <string>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

// A real server on this machine, for tests and benchmarks: plain on one port, with a
// trusted certificate for "localhost" on another, with an unknown one on a third. It
// serves the files of a folder of its own.
class TestNginx {
public:
    // Lines for the "location" blocks of all three, of which "/" is there already.
    explicit TestNginx(const std::string& locations = "")
        : folder(MakeFolder())
        , port(FreePort())
        , securePort(FreePort())
        , unknownPort(FreePort())
    {
        std::filesystem::create_directory(folder + "/files");
        WritePem(TrustedIdentity(), folder + "/trusted.pem", true);
        WritePem(TestIdentity("localhost", nullptr, "DNS:localhost"), folder + "/unknown.pem", true);
        std::ofstream config(folder + "/nginx.conf");
        // Without a daemon and a master there is a single process, the very one that fork
        // returned, so the destructor's signal and wait reach the server itself. Relative names
        // are looked up below the folder given with -p.
        config << "daemon off;\nmaster_process off;\npid nginx.pid;\nevents { worker_connections 4000; }\n"
                  "http {\naccess_log off;\nkeepalive_requests 1000000;\nsendfile on;\ntcp_nopush on;\ndefault_type "
                  "text/plain;\n";
        // The built-in places for these may not be writable for the user who runs the tests.
        for (const char* kind : { "client_body", "proxy", "fastcgi", "uwsgi", "scgi" })
            config << kind << "_temp_path " << kind << ";\n";
        AddServer(config, std::to_string(port), "", locations);
        AddServer(config, std::to_string(securePort) + " ssl", "trusted.pem", locations);
        AddServer(config, std::to_string(unknownPort) + " ssl", "unknown.pem", locations);
        config << "}\n";
        // Writes out what is still buffered; nginx would otherwise find an incomplete
        // configuration.
        config.close();
        m_process = fork();
        if (m_process == 0) {
            prctl(PR_SET_PDEATHSIG, SIGKILL); // a test that crashes leaves no server behind
            const std::string log = folder + "/error.log";
            execlp("nginx", "nginx", "-p", folder.c_str(), "-e", log.c_str(), "-c", "nginx.conf", nullptr);
            // Reached only if the search through PATH failed; an ordinary user's PATH often lacks
            // /usr/sbin.
            execl("/usr/sbin/nginx", "nginx", "-p", folder.c_str(), "-e", log.c_str(), "-c", "nginx.conf", nullptr);
            // Unlike exit, this runs none of the exit handlers and flushes none of the buffers
            // that the child inherited from the test.
            _exit(1);
        }
        // Waits 1000 times 5 ms, about 5 seconds, at most. After that the constructor returns all
        // the same, and a server that didn't start shows in the first request.
        for (int i = 0; i < 1000 && !IsListening(); i++)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    ~TestNginx()
    {
        kill(m_process, SIGTERM);
        // The folder may go only when nginx no longer writes to it; the wait also clears away the
        // ended process.
        waitpid(m_process, nullptr, 0);
        std::filesystem::remove_all(folder);
    }
    // A copy would stop the same process and remove the same folder a second time.
    TestNginx(const TestNginx&) = delete;
    TestNginx& operator=(const TestNginx&) = delete;

    void AddFile(const std::string& name, const std::string& content) const
    {
        // The name is relative to the server's root: "a.txt" is found under the path "/a.txt",
        // with the slash that Url expects.
        std::ofstream(folder + "/files/" + name, std::ios::binary) << content;
    }
    std::string Url(const std::string& path) const { return "http://localhost:" + std::to_string(port) + path; }
    std::string SecureUrl(const std::string& path) const
    {
        return "https://localhost:" + std::to_string(securePort) + path;
    }

    const std::string folder;
    const uint16_t port;
    const uint16_t securePort;
    const uint16_t unknownPort;

private:
    static void AddServer(
        std::ofstream& config, const std::string& listen, const std::string& identity, const std::string& locations)
    {
        config << "server {\nlisten 127.0.0.1:" << listen << ";\nroot files;\n";
        if (!identity.empty())
            config << "ssl_certificate " << identity << ";\nssl_certificate_key " << identity << ";\n";
        config << "location / { }\n" << locations << "}\n";
    }
    static std::string MakeFolder()
    {
        std::string folder = std::filesystem::temp_directory_path() / "nginxXXXXXX";
        // mkdtemp replaces the six X in place and creates the folder for this user alone.
        return mkdtemp(folder.data());
    }
    static uint16_t FreePort()
    {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t length = sizeof address;
        const int any = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        // Port 0 lets the system choose a free one, which getsockname then tells. The socket is
        // closed again because nginx has to bind the port itself.
        bind(any, reinterpret_cast<sockaddr*>(&address), length);
        getsockname(any, reinterpret_cast<sockaddr*>(&address), &length);
        close(any);
        return ntohs(address.sin_port);
    }
    bool IsListening() const
    {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        // The server configured last stands for all three.
        address.sin_port = htons(unknownPort);
        const int probe = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        const bool listens = connect(probe, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
        close(probe);
        return listens;
    }

    int m_process;
};
