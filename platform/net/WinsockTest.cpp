#include "platform/net/TestInterfaces.h"
#include "platform/net/TestServer.h"
#include "windows.h"
#include "winsock2.h"

#include <atomic>
#include <gtest/gtest.h>

namespace {

constexpr UINT kSocketMessage = WM_USER + 7;

sockaddr_in LocalAddress(uint16_t port)
{
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(port);
    return address;
}

SOCKET Connect(uint16_t port)
{
    const SOCKET socket = WSASocketW(AF_INET, SOCK_STREAM, 0, nullptr, 0, 0);
    const sockaddr_in address = LocalAddress(port);
    EXPECT_EQ(connect(socket, reinterpret_cast<const sockaddr*>(&address), int(sizeof address)), 0);
    return socket;
}

// A window that only gets messages.
struct Window {
    Window()
    {
        WNDCLASSEXW form = {};
        form.cbSize = sizeof form;
        form.lpfnWndProc = DefWindowProcW;
        form.lpszClassName = u"SocketTest";
        RegisterClassExW(&form);
        handle = CreateWindowExW(0, u"SocketTest", u"", 0, 0, 0, 0, 0, nullptr, nullptr, nullptr, nullptr);
    }
    ~Window() { DestroyWindow(handle); }

    // The next message of a socket within the time; an event of 0: none came.
    MSG Next(int timeoutMs = 5000) const
    {
        MSG message = {};
        for (int i = 0; i <= timeoutMs; i++) {
            if (PeekMessageW(&message, handle, kSocketMessage, kSocketMessage, PM_REMOVE))
                return message;
            Sleep(1);
        }
        return {};
    }
    int NextEvent(int timeoutMs = 5000) const { return WSAGETSELECTEVENT(Next(timeoutMs).lParam); }

    HWND handle;
};

TEST(Winsock, TellsWindowsWhatSocketsHave)
{
    std::atomic<int> step = 0;
    const auto waitForStep = [&step](int wanted) {
        while (step < wanted)
            Sleep(1);
    };
    TestServer server([&](int socket) {
        waitForStep(1);
        TestServer::Send(socket, "abcd");
        waitForStep(2);
        TestServer::Send(socket, "ef");
    });
    const Window window;
    const SOCKET socket = Connect(server.port);
    ASSERT_EQ(WSAAsyncSelect(socket, window.handle, kSocketMessage, FD_READ | FD_WRITE | FD_CLOSE), 0);
    EXPECT_EQ(window.NextEvent(), FD_WRITE);
    char bytes[8];
    EXPECT_EQ(recv(socket, bytes, 8, 0), SOCKET_ERROR);
    EXPECT_EQ(WSAGetLastError(), WSAEWOULDBLOCK);

    step = 1;
    const MSG message = window.Next();
    EXPECT_EQ(WSAGETSELECTEVENT(message.lParam), FD_READ);
    EXPECT_EQ(SOCKET(message.wParam), socket);
    EXPECT_EQ(window.NextEvent(50), 0) << "told once until something is read";
    EXPECT_EQ(recv(socket, bytes, 3, 0), 3);
    EXPECT_EQ(window.NextEvent(), FD_READ) << "one byte is left";
    step = 2;
    Sleep(50);
    EXPECT_EQ(window.NextEvent(0), 0) << "the end waits until all is read";
    EXPECT_EQ(recv(socket, bytes, 8, 0), 3);
    EXPECT_EQ(window.NextEvent(), FD_CLOSE);
    EXPECT_EQ(window.NextEvent(50), 0);
    closesocket(socket);
    EXPECT_EQ(recv(socket, bytes, 8, 0), SOCKET_ERROR);
    EXPECT_EQ(WSAGetLastError(), WSAENOTSOCK);
}

TEST(Winsock, TellsWhenAFullSocketTakesMore)
{
    std::atomic<bool> reads = false;
    TestServer server([&](int socket) {
        while (!reads)
            Sleep(1);
        std::string bytes(65536, 0);
        while (::recv(socket, bytes.data(), bytes.size(), 0) > 0) { }
    });
    const Window window;
    const SOCKET socket = Connect(server.port);
    WSAAsyncSelect(socket, window.handle, kSocketMessage, FD_WRITE);
    EXPECT_EQ(window.NextEvent(), FD_WRITE);
    const std::string block(65536, 'x');
    while (send(socket, block.data(), 65536, 0) > 0) { }
    EXPECT_EQ(WSAGetLastError(), WSAEWOULDBLOCK);
    EXPECT_EQ(window.NextEvent(20), 0);
    reads = true;
    EXPECT_EQ(window.NextEvent(), FD_WRITE);
    closesocket(socket);
}

TEST(Winsock, ClosingEndsWaitingCalls)
{
    TestServer server([](int socket) { TestServer::ReadUntil(socket, "never"); });
    for (const bool polls : { false, true }) {
        const SOCKET socket = Connect(server.port);
        std::thread closer([socket] {
            Sleep(30);
            closesocket(socket);
        });
        char byte;
        WSAPOLLFD wait = { socket, POLLIN, 0 };
        if (polls)
            EXPECT_EQ(WSAPoll(&wait, 1, 5000), 1);
        else
            EXPECT_LE(recv(socket, &byte, 1, 0), 0);
        closer.join();
    }
}

TEST(Winsock, FailsWithWinsocksNumbers)
{
    uint16_t closedPort;
    {
        TestServer gone([](int) {});
        closedPort = gone.port;
    }
    const SOCKET socket = WSASocketW(AF_INET, SOCK_STREAM, 0, nullptr, 0, 0);
    const sockaddr_in address = LocalAddress(closedPort);
    EXPECT_EQ(connect(socket, reinterpret_cast<const sockaddr*>(&address), int(sizeof address)), SOCKET_ERROR);
    EXPECT_EQ(WSAGetLastError(), WSAECONNREFUSED);
    closesocket(socket);
}

// In a network of its own, so that the machine's addresses stay as they are.
TEST(Winsock, TellsOfChangedAddresses)
{
    std::thread([] {
        if (!EnterOwnNetwork())
            GTEST_SKIP() << "networks of one's own aren't allowed here";
        const Window window;
        const SOCKET socket = WSASocketW(AF_INET, SOCK_DGRAM, 0, nullptr, 0, 0);
        WSAAsyncSelect(socket, window.handle, kSocketMessage, FD_ADDRESS_LIST_CHANGE);
        for (const char* const address : { "127.0.0.2", "127.0.0.3" }) {
            DWORD written;
            EXPECT_EQ(WSAIoctl(socket, SIO_ADDRESS_LIST_CHANGE, nullptr, 0, nullptr, 0, &written, nullptr, nullptr),
                SOCKET_ERROR);
            EXPECT_EQ(WSAGetLastError(), WSAEWOULDBLOCK);
            SetInterfaceAddress("lo", address);
            EXPECT_EQ(window.NextEvent(), FD_ADDRESS_LIST_CHANGE);
        }
        closesocket(socket);
    }).join();
}

} // namespace
