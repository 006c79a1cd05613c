#include "media/file/SourceStore.h"

#include "runtime/FileStream.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

// --- Files

FileStore::FileStore(FileStream* file)
    : m_file(file)
{
}

std::unique_ptr<FileStore> FileStore::Make(FileStream* file, bool grows)
{
    if (!file)
        return nullptr;
    std::unique_ptr<FileStore> store(new FileStore(file));
    int64_t size = 0;
    if (!grows) {
        if (!file->GetSize(size))
            return nullptr;
        store->m_available = size;
        store->m_isComplete = true;
    }
    return store;
}

bool FileStore::Read(int64_t position, void* buffer, uint32_t length)
{
    if (position < 0 || position > m_available || length > m_available - position)
        return false;
    const LockGuard guard(m_lock);
    int64_t reached = 0;
    uint32_t got = 0;
    return m_file->Seek(position, SeekOrigin::start, reached) && m_file->Read(buffer, length, got) && got == length;
}

bool FileStore::Append(const void* bytes, uint32_t length)
{
    const LockGuard guard(m_lock);
    if (!m_file->Append(bytes, length))
        return false;
    m_available += length;
    return true;
}

// --- Memory

MemoryStore::~MemoryStore()
{
    for (uint8_t* const block : m_blocks)
        free(block);
}

bool MemoryStore::Read(int64_t position, void* buffer, uint32_t length)
{
    if (position < 0 || position > m_available || length > m_available - position)
        return false;
    const LockGuard guard(m_lock);
    uint8_t* out = static_cast<uint8_t*>(buffer);
    while (length > 0) {
        const int64_t offset = position % kBlock;
        const uint32_t part = uint32_t(std::min<int64_t>(kBlock - offset, length));
        memcpy(out, m_blocks[size_t(position / kBlock)] + offset, part);
        out += part;
        position += part;
        length -= part;
    }
    return true;
}

bool MemoryStore::Append(const void* bytes, uint32_t length)
{
    const LockGuard guard(m_lock);
    const uint8_t* from = static_cast<const uint8_t*>(bytes);
    while (length > 0) {
        const int64_t offset = m_available % kBlock;
        if (offset == 0) {
            uint8_t* const block
                = m_blocks.size() < kMostBlocks ? static_cast<uint8_t*>(malloc(size_t(kBlock))) : nullptr;
            if (!block)
                return false;
            m_blocks.push_back(block);
        }
        const uint32_t part = uint32_t(std::min<int64_t>(kBlock - offset, length));
        memcpy(m_blocks.back() + offset, from, part);
        from += part;
        length -= part;
        m_available += part;
    }
    return true;
}
