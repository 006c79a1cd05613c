#pragma once

#include "memory/CharString.h"

struct sockaddr;

// "1.2.3.4", "1.2.3.4:80", "fe80::1", "[fe80::1]:80"; another family gives an empty string.
void FormatAddress(const sockaddr* address, bool withPort, CharString* out);
