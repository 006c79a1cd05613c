#include "jit/JitArena.h"

#include <algorithm>

static constexpr size_t kLeastBlock = 2000;

void* JitArena::grow(size_t size)
{
    const size_t blockSize = std::max(size, kLeastBlock);
    if (blockSize > UINT32_MAX - sizeof(Block))
        AbortTooLarge();
    Block* const block = static_cast<Block*>(FixedAlloc(sizeof(Block) + blockSize));
    *block = { m_blocks, blockSize };
    m_blocks = block;
    char* const data = reinterpret_cast<char*>(block + 1);
    m_position = data + size;
    m_end = data + blockSize;
    return data;
}

void JitArena::releaseAll()
{
    while (Block* const block = m_blocks) {
        m_blocks = block->next;
        FixedFree(block);
    }
    m_position = m_end = nullptr;
}
