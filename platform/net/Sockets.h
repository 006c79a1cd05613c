#pragma once

#include "platform/kernel/Handles.h"
#include "winsock2.h"

#include <mutex>

// What a SOCKET leads to. Its descriptor is closed with the last reference, so that its
// number isn't used again while another thread is still in a call.
class SocketObject : public HandleObject {
public:
    static constexpr ObjectKind kKind = ObjectKind::Net;

    SocketObject(int descriptor, int family, int type)
        : HandleObject(kKind)
        , descriptor(descriptor)
        , family(family)
        , type(type)
    {
    }
    ~SocketObject() override;

    // Messages to a window. The handle is the socket's own.
    int Select(HANDLE handle, HWND window, UINT message, long events);
    bool WatchAddresses(HANDLE handle);
    void OnReady(uint32_t ready);
    void OnAddressChange();
    void AllowRead();  // after each recv
    void AllowWrite(); // after a send that would have waited

    const int descriptor;
    const int family;
    const int type;

private:
    void Post(long event, int error);
    void Arm();

    std::mutex m_lock; // guards the rest
    HANDLE m_handle = nullptr;
    HWND m_window = nullptr;
    UINT m_message = 0;
    long m_events = 0;
    long m_posted = 0; // events that wait for a call before they come again
    bool m_isWatched = false;
    int m_addresses = -1; // tells of changed addresses
};

int WinsockError(int error);
