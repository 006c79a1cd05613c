#pragma once

#include "windef.h"

// Sockets. Addresses are the system's own records.

#include <netinet/in.h>
