#pragma once

#include "windef.h"

// Sockets. Addresses, options and the bits of WSAPoll are the system's own, errors
// those of Winsock. The system has calls of the same names that take an int: SOCKET is a
// type of its own, so that the two are never mixed up.

#include <asm/ioctls.h> // FIONBIO
#include <netinet/in.h>
#include <poll.h>

enum class SOCKET : UINT_PTR {};
constexpr SOCKET INVALID_SOCKET = SOCKET(~UINT_PTR(0));
constexpr int SOCKET_ERROR = -1;

constexpr int SD_RECEIVE = 0;
constexpr int SD_SEND = 1;
constexpr int SD_BOTH = 2;

constexpr int WSAEINTR = 10004;
constexpr int WSAEACCES = 10013;
constexpr int WSAEFAULT = 10014;
constexpr int WSAEINVAL = 10022;
constexpr int WSAEMFILE = 10024;
constexpr int WSAEWOULDBLOCK = 10035; // a connect that goes on answers it too
constexpr int WSAEALREADY = 10037;
constexpr int WSAENOTSOCK = 10038;
constexpr int WSAEMSGSIZE = 10040;
constexpr int WSAEPROTONOSUPPORT = 10043;
constexpr int WSAEAFNOSUPPORT = 10047;
constexpr int WSAEADDRINUSE = 10048;
constexpr int WSAEADDRNOTAVAIL = 10049;
constexpr int WSAENETDOWN = 10050;
constexpr int WSAENETUNREACH = 10051;
constexpr int WSAECONNABORTED = 10053;
constexpr int WSAECONNRESET = 10054;
constexpr int WSAENOBUFS = 10055;
constexpr int WSAEISCONN = 10056;
constexpr int WSAENOTCONN = 10057;
constexpr int WSAESHUTDOWN = 10058;
constexpr int WSAETIMEDOUT = 10060;
constexpr int WSAECONNREFUSED = 10061;
constexpr int WSAEHOSTUNREACH = 10065;
constexpr int WSAHOST_NOT_FOUND = 11001;

struct WSADATA {
    WORD wVersion;
    WORD wHighVersion;
};

int WINAPI WSAStartup(WORD version, WSADATA* data); // answers version 2.2
int WINAPI WSACleanup();
int WINAPI WSAGetLastError();

SOCKET WINAPI WSASocketW(int family, int type, int protocol, void* protocolInfo, UINT group, DWORD flags);
int WINAPI closesocket(SOCKET socket); // ends the waiting calls of other threads
int WINAPI shutdown(SOCKET socket, int how);
int WINAPI connect(SOCKET socket, const sockaddr* address, int length);
int WINAPI bind(SOCKET socket, const sockaddr* address, int length);
int WINAPI getpeername(SOCKET socket, sockaddr* address, int* length);
int WINAPI getsockname(SOCKET socket, sockaddr* address, int* length);
int WINAPI setsockopt(SOCKET socket, int level, int option, const void* value, int length);
int WINAPI getsockopt(SOCKET socket, int level, int option, void* value, int* length);
int WINAPI ioctlsocket(SOCKET socket, long command, DWORD* value); // FIONBIO, FIONREAD

int WINAPI send(SOCKET socket, const void* bytes, int length, int flags);
int WINAPI recv(SOCKET socket, void* bytes, int length, int flags);
int WINAPI sendto(SOCKET socket, const void* bytes, int length, int flags, const sockaddr* to, int toLength);
int WINAPI recvfrom(SOCKET socket, void* bytes, int length, int flags, sockaddr* from, int* fromLength);

struct WSAPOLLFD {
    SOCKET fd;
    SHORT events; // POLLIN, POLLOUT
    SHORT revents;
};

int WINAPI WSAPoll(WSAPOLLFD* sockets, ULONG count, INT timeoutMs);

// ---- Events as window messages: wParam the socket, lParam the event and its error

constexpr long FD_READ = 0x01;                 // once, and again after a recv when there is more
constexpr long FD_WRITE = 0x02;                // at first, and after a send that would have waited
constexpr long FD_CLOSE = 0x20;                // once, when everything has been read
constexpr long FD_ADDRESS_LIST_CHANGE = 0x200; // once after each SIO_ADDRESS_LIST_CHANGE

#define WSAGETSELECTEVENT(lParam) LOWORD(lParam)
#define WSAGETSELECTERROR(lParam) HIWORD(lParam)

// The socket no longer waits from then on. No events: the end of it.
int WINAPI WSAAsyncSelect(SOCKET socket, HWND window, UINT message, long events);

struct SOCKET_ADDRESS {
    sockaddr* lpSockaddr;
    INT iSockaddrLength;
};
struct SOCKET_ADDRESS_LIST {
    INT iAddressCount;
    SOCKET_ADDRESS Address[1];
};

constexpr DWORD SIO_ADDRESS_LIST_CHANGE = 0x28000017;
constexpr DWORD SIO_ADDRESS_LIST_QUERY = 0x48000016;

// Knows two codes. SIO_ADDRESS_LIST_CHANGE: SOCKET_ERROR and WSAEWOULDBLOCK, since the change is
// yet to come. SIO_ADDRESS_LIST_QUERY: a SOCKET_ADDRESS_LIST with those of this machine that are of
// the socket's family; without room for it WSAEFAULT, and written says how much it needs.
int WINAPI WSAIoctl(SOCKET socket, DWORD code, void* in, DWORD inSize, void* out, DWORD outSize, DWORD* written,
    void* overlapped, void* completion);
