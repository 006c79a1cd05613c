#pragma once

#include "winbase.h"

// Pipes with a name, between the threads of this program. The other side opens one with
// CreateFileW(u"\\\\.\\pipe\\NAME"), which fails while there is no pipe (ERROR_FILE_NOT_FOUND) and
// while nobody waits in ConnectNamedPipe (ERROR_PIPE_BUSY).

constexpr DWORD PIPE_ACCESS_DUPLEX = 3;
constexpr DWORD PIPE_UNLIMITED_INSTANCES = 255;
constexpr DWORD ERROR_PIPE_BUSY = 231;
constexpr DWORD ERROR_OPERATION_ABORTED = 995;

HANDLE WINAPI CreateNamedPipeW(LPCWSTR name, DWORD access, DWORD mode, DWORD instances, DWORD outSize, DWORD inSize,
    DWORD timeoutMs, LPSECURITY_ATTRIBUTES security);
// Waits for the other side.
BOOL WINAPI ConnectNamedPipe(HANDLE pipe, OVERLAPPED* overlapped);
// Without another side it ends the wait for one, or the next.
BOOL WINAPI DisconnectNamedPipe(HANDLE pipe);
