#include "host/runtime/ThreadCom.h"

#include "memory/PageHeap.h"
#include "memory/PlayerEntryGuard.h"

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

void RaiseComFailure(int32_t result)
{
    if (PageHeap::Get() && HeapEntryFrame::Current())
        PageHeap::Abort();
    RaiseException(
        result == E_OUTOFMEMORY ? STATUS_NO_MEMORY : STATUS_ILLEGAL_INSTRUCTION, EXCEPTION_NONCONTINUABLE, 0, nullptr);
    ExitProcess(1); // nobody took it
}
