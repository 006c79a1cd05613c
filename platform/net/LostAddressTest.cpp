#include "platform/net/LostAddress.h"

#include "platform/net/NetTransport.h"
#include "platform/net/TestInterfaces.h"

#include <thread>

// In a network of its own, so that the machine's addresses stay as they are.
TEST(LostAddress, EndsTheUseOfAConnection)
{
    std::thread([] {
        if (!EnterOwnNetwork())
            GTEST_SKIP() << "networks of one's own aren't allowed here";
        SetInterfaceAddress("lo:1", "10.1.0.1");
        const int listener = socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        socklen_t length = sizeof address;
        listen(listener, 1);
        getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
        NetTransport here, there;
        ASSERT_TRUE(here.Connect("127.0.0.1", ntohs(address.sin_port), 1000));
        ASSERT_TRUE(there.Connect("10.1.0.1", ntohs(address.sin_port), 1000));
        EXPECT_TRUE(here.IsIdle() && there.IsIdle());
        SetInterfaceAddress("lo:1", "192.168.7.1");
        EXPECT_TRUE(here.IsIdle());
        EXPECT_FALSE(there.IsIdle());
        char byte;
        EXPECT_LE(there.Read(&byte, 1), 0); // and doesn't wait for minutes
        close(listener);
    }).join();
}
