#pragma once

#include "winsock2.h"

// Names of hosts: getaddrinfo, freeaddrinfo and getnameinfo are the system's own. Any
// answer but 0 is a failure. So is inet_pton, which answers 1 for an address.

#include <arpa/inet.h>
#include <netdb.h>
