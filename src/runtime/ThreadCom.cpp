#include "runtime/ThreadCom.h"

#include "windows.h"

static thread_local int s_acquired = 0;

bool AcquireThreadCom()
{
    if (s_acquired == 0) {
        const HRESULT result = CoInitialize(nullptr);
        if (result != S_OK && result != S_FALSE)
            return false;
    }
    s_acquired++;
    return true;
}

void ReleaseThreadCom()
{
    if (s_acquired > 0 && --s_acquired == 0)
        CoUninitialize();
}
