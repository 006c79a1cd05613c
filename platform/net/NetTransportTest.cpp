#include "platform/net/NetTransport.h"

#include "platform/net/TestInterfaces.h"

#include <filesystem>
#include <fstream>
#include <sys/mount.h>
#include <thread>

// In a network and with names of its own.
TEST(NetTransport, NoNameLeadsNearerToTheUserThanBefore)
{
    std::thread([] {
        if (unshare(CLONE_NEWNS) != 0 || mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0
            || !EnterOwnNetwork())
            GTEST_SKIP() << "names or networks of one's own aren't allowed here";
        const std::filesystem::path names
            = std::filesystem::temp_directory_path() / ("hosts" + std::to_string(getpid()));
        const auto lead = [&](std::initializer_list<const char*> addresses) {
            std::ofstream file(names);
            for (const char* const each : addresses)
                file << each << " page.test\n";
        };
        lead({});
        ASSERT_EQ(mount(names.c_str(), "/etc/hosts", nullptr, MS_BIND, nullptr), 0);
        const int listener = socket(AF_INET6, SOCK_STREAM, 0);
        sockaddr_in6 address = {};
        socklen_t length = sizeof address;
        listen(listener, 99);
        getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
        SetInterfaceAddress("lo:1", "198.51.100.9"); // this machine's own; those behind the routes are others'
        ASSERT_EQ(system("ip address add 2001:db8:7::9 dev lo && ip route add local 2001:db8::/32 dev lo"), 0);
        for (const std::string each : { "192.168.7.1", "203.0.113.5", "172.16.0.1", "172.32.0.1" })
            ASSERT_EQ(system(("ip route add local " + each + " dev lo src 198.51.100.9").c_str()), 0);
        const struct {
            std::initializer_list<const char*> addresses;
            const char* reached; // empty: none
            bool isTrusted = false;
        } cases[] = {
            { { "127.0.0.2" }, "127.0.0.2" },
            { { "192.168.7.1" }, "192.168.7.1" },
            { { "127.0.0.2" }, "" },
            { { "::1" }, "" },
            { { "198.51.100.9" }, "" },
            { { "203.0.113.5" }, "203.0.113.5" },
            { { "192.168.7.1" }, "" },
            { { "192.168.7.1" }, "192.168.7.1", true },
            { { "127.0.0.2" }, "" },
            { { "172.16.0.1" }, "" },
            { { "172.32.0.1" }, "172.32.0.1" },
            { { "192.168.7.1", "203.0.113.5" }, "203.0.113.5" },
            { { "203.0.113.5", "192.168.7.1" }, "203.0.113.5" },
            { { "2001:db8:1::5" }, "2001:db8:1::5" },
            { { "2001:db8:7::1" }, "" },
            { { "2001:db8:7::9" }, "" },
            { { "2001:db8:7:20::1" }, "" },
            { { "::ffff:192.168.7.1" }, "" },
        };
        for (const auto& c : cases) {
            lead(c.addresses);
            NetTransport line;
            line.Connect("page.test", ntohs(address.sin6_port), 1000, c.isTrusted);
            EXPECT_EQ(line.PeerAddress(), c.reached) << *c.addresses.begin();
        }
        close(listener);
        std::filesystem::remove(names);
    }).join();
}
