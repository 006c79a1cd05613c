#include "winbase.h"
#include "wincrypt.h"

#include <cerrno>
#include <sys/random.h>

BOOL WINAPI CryptAcquireContextA(HCRYPTPROV* provider, LPCSTR, LPCSTR, DWORD, DWORD)
{
    *provider = 1;
    return TRUE;
}

BOOL WINAPI CryptReleaseContext(HCRYPTPROV, DWORD)
{
    return TRUE;
}

BOOL WINAPI CryptGenRandom(HCRYPTPROV, DWORD length, BYTE* buffer)
{
    while (length) {
        const ssize_t count = getrandom(buffer, length, 0);
        if (count < 0 && errno != EINTR)
            return FALSE;
        if (count > 0) {
            buffer += count;
            length -= DWORD(count);
        }
    }
    return TRUE;
}
