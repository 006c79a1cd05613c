#include "platform/net/LostAddress.h"

#include <cerrno>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

bool HasLostAddress(int socket)
{
    sockaddr_in6 address = {}; // or a shorter one of the older kind, with the port at the same place
    socklen_t length = sizeof address;
    auto* const own = reinterpret_cast<sockaddr*>(&address);
    if (getsockname(socket, own, &length) != 0)
        return false;
    address.sin6_port = 0;
    const int other = ::socket(own->sa_family, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const bool isLost = other >= 0 && bind(other, own, length) != 0 && errno == EADDRNOTAVAIL;
    close(other);
    return isLost;
}
