/*
 * Serves the global, local and process heap calls from the C heap, with a header in front of each
 * block that remembers the size asked for. The exported functions translate their flags and leave
 * the work to Allocate, Reallocate and Free. The caller's pointer lies one header behind what
 * malloc returned, so a block from here has to be resized and freed here too.
 */
#include "winbase.h"

#include <cstdlib>
#include <cstring>

namespace {

// In front of each block, since the callers ask for exactly the size they wanted.
struct alignas(16) BlockHeader {
    // The size the caller asked for, without the header. GlobalSize and HeapSize answer it, and
    // Reallocate needs it to know where new bytes begin.
    size_t size;
};

// The header takes 16 bytes, so the address behind it keeps the 16-byte alignment of the block.
BlockHeader* HeaderOf(const void* memory)
{
    return static_cast<BlockHeader*>(const_cast<void*>(memory)) - 1;
}

void* Allocate(SIZE_T size, bool zeroed)
{
    // Without this the sum could wrap: SIZE_MAX - 3 plus 16 gives 12, and a tiny block would pass
    // for a huge one.
    if (size > SIZE_MAX - sizeof(BlockHeader)) {
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return nullptr;
    }
    const size_t total = size + sizeof(BlockHeader);
    BlockHeader* header = static_cast<BlockHeader*>(zeroed ? calloc(1, total) : malloc(total));
    if (!header) {
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return nullptr;
    }
    header->size = size;
    return header + 1;
}

void* Reallocate(void* memory, SIZE_T size, bool zeroed)
{
    if (size > SIZE_MAX - sizeof(BlockHeader)) {
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return nullptr;
    }
    // Read before realloc, which may release the old block.
    const size_t oldSize = HeaderOf(memory)->size;
    BlockHeader* header = static_cast<BlockHeader*>(realloc(HeaderOf(memory), size + sizeof(BlockHeader)));
    // The old block is still valid and still belongs to the caller.
    if (!header) {
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return nullptr;
    }
    header->size = size;
    // realloc leaves the added bytes undefined. Growing from 100 to 150 clears the 50 bytes from
    // offset 100; shrinking clears nothing.
    if (zeroed && size > oldSize)
        memset(reinterpret_cast<char*>(header + 1) + oldSize, 0, size - oldSize);
    return header + 1;
}

void Free(void* memory)
{
    if (memory)
        free(HeaderOf(memory));
}

} // namespace

// Blocks never move by themselves, so a handle is the address.
HGLOBAL WINAPI GlobalAlloc(UINT flags, SIZE_T size)
{
    return Allocate(size, flags & GMEM_ZEROINIT);
}

HGLOBAL WINAPI GlobalReAlloc(HGLOBAL memory, SIZE_T size, UINT flags)
{
    return Reallocate(memory, size, flags & GMEM_ZEROINIT);
}

HGLOBAL WINAPI GlobalFree(HGLOBAL memory)
{
    Free(memory);
    return nullptr;
}

LPVOID WINAPI GlobalLock(HGLOBAL memory)
{
    return memory;
}

// FALSE without an error: no lock is left.
BOOL WINAPI GlobalUnlock(HGLOBAL)
{
    SetLastError(ERROR_SUCCESS);
    return FALSE;
}

SIZE_T WINAPI GlobalSize(HGLOBAL memory)
{
    return memory ? HeaderOf(memory)->size : 0;
}

HLOCAL WINAPI LocalFree(HLOCAL memory)
{
    return GlobalFree(memory);
}

HANDLE WINAPI GetProcessHeap()
{
    static char heap; // there is one, so its handle only has to be something
    return &heap;
}

LPVOID WINAPI HeapAlloc(HANDLE, DWORD flags, SIZE_T size)
{
    return Allocate(size, flags & HEAP_ZERO_MEMORY);
}

LPVOID WINAPI HeapReAlloc(HANDLE, DWORD flags, LPVOID memory, SIZE_T size)
{
    return Reallocate(memory, size, flags & HEAP_ZERO_MEMORY);
}

BOOL WINAPI HeapFree(HANDLE, DWORD, LPVOID memory)
{
    Free(memory);
    return TRUE;
}

SIZE_T WINAPI HeapSize(HANDLE, DWORD, LPCVOID memory)
{
    return HeaderOf(memory)->size;
}
