/*
 * Gives each routine its own pages, with their size in a header before the code, so that the
 * pointer alone is enough to protect or free it.
 */
#include "swgen3d/GeneratedCode.h"

#include "memory/PageHeap.h"

static constexpr size_t kPageSize = 4096;
static constexpr size_t kHeaderSize = 16;

// In front of the routine, at the start of its first page.
struct CodeHeader {
    size_t size;
};

static CodeHeader* HeaderOf(void* code)
{
    return reinterpret_cast<CodeHeader*>(static_cast<char*>(code) - kHeaderSize);
}

void* AllocGeneratedCode(size_t size)
{
    // Header and code are rounded up to whole pages: 4080 bytes of code fit into one, 4081 take
    // two.
    const size_t whole = (size + kHeaderSize + kPageSize - 1) / kPageSize * kPageSize;
    void* const pages = AllocCodeMemory(whole, kMayFail);
    if (!pages)
        return nullptr;
    if (!CommitCodeMemory(pages, whole)) {
        FreeCodeMemory(pages, whole);
        return nullptr;
    }
    static_cast<CodeHeader*>(pages)->size = whole;
    return static_cast<char*>(pages) + kHeaderSize;
}

bool ProtectGeneratedCode(void* code)
{
    return SetCodeMemoryExecutable(HeaderOf(code), HeaderOf(code)->size, true);
}

void FreeGeneratedCode(void* code)
{
    if (!code)
        return;
    // Read first, since the header goes away with the pages.
    const size_t size = HeaderOf(code)->size;
    SetCodeMemoryExecutable(HeaderOf(code), size, false);
    FreeCodeMemory(HeaderOf(code), size);
}
