#pragma once

#include "winsock2.h"

// A socket without bytes, for WSAPoll: from SetSocketSignal to ClearSocketSignal there is
// something to read. So one thread ends the wait of another. closesocket frees it.

SOCKET OpenSocketSignal(); // INVALID_SOCKET: there is none to be had
void SetSocketSignal(SOCKET signal);
void ClearSocketSignal(SOCKET signal);
