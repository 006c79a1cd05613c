#include "platform/net/NetTransport.h"

#include "platform/net/TestInterfaces.h"

#include <filesystem>
#include <fstream>
#include <sys/mount.h>
#include <thread>

// In a network and with names of its own.
TEST(NetTransport, NoNameLeadsFromTheInternetToMachinesBesideTheUser)
{
    std::thread([] {
        if (unshare(CLONE_NEWNS) != 0 || !EnterOwnNetwork())
            GTEST_SKIP() << "networks of one's own aren't allowed here";
        const std::filesystem::path names
            = std::filesystem::temp_directory_path() / ("hosts" + std::to_string(getpid()));
        const auto lead = [&](const char* address) { std::ofstream(names) << address << " page.test\n"; };
        lead("");
        ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
        ASSERT_EQ(mount(names.c_str(), "/etc/hosts", nullptr, MS_BIND, nullptr), 0);
        const int listener = socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address = {};
        socklen_t length = sizeof address;
        listen(listener, 9);
        getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
        const struct {
            const char* address;
            bool isHeard;
        } cases[] = { { "192.168.7.1", true }, { "203.0.113.5", true }, { "192.168.7.1", false },
            { "127.0.0.2", false }, { "172.16.0.1", false }, { "172.32.0.1", true } };
        for (const auto& c : cases) {
            SetInterfaceAddress("lo:1", c.address);
            lead(c.address);
            NetTransport line;
            ASSERT_TRUE(line.Connect("page.test", ntohs(address.sin_port), 1000)) << c.address;
            EXPECT_EQ(line.Write("?", 1), c.isHeard) << c.address;
        }
        close(listener);
        std::filesystem::remove(names);
    }).join();
}
