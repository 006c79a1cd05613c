#include "platform/desktop/WindowStore.h"

#include "winbase.h"

#include <algorithm>
#include <sys/ipc.h>
#include <sys/mman.h>
#include <sys/shm.h>

namespace {

constexpr int kStep = 64;

// Pixels are written as soon as they are there: getting their pages at once is much
// cheaper than one by one.
void GetPages(void* memory, size_t size)
{
    constexpr size_t kMost = 64 << 20;
    if (size <= kMost)
        madvise(memory, size, MADV_POPULATE_WRITE);
}

int RoundUp(int length)
{
    return (std::max(length, 1) + kStep - 1) / kStep * kStep;
}

} // namespace

PixelMemory::PixelMemory(size_t size, bool shared)
{
    m_data = VirtualAlloc(nullptr, size, shared ? MEM_RESERVE : MEM_RESERVE | MEM_COMMIT, PAGE_READWRITE);
    if (!m_data)
        return;
    if (!shared) {
        GetPages(m_data, size);
        return;
    }
    // The segment takes the place of the reserved pages, and goes when they are released.
    m_segment = shmget(IPC_PRIVATE, size, IPC_CREAT | 0600);
    if (m_segment >= 0) {
        void* attached = shmat(m_segment, m_data, SHM_REMAP);
        // Others can still attach it, but it does not outlive its users.
        shmctl(m_segment, IPC_RMID, nullptr);
        if (attached == m_data) {
            GetPages(m_data, size);
            return;
        }
        m_segment = -1;
    }
    m_data = VirtualAlloc(m_data, size, MEM_COMMIT, PAGE_READWRITE);
}

PixelMemory::~PixelMemory()
{
    if (m_data)
        VirtualFree(m_data, 0, MEM_RELEASE);
}

WindowStore::WindowStore(int width, int height)
    : m_width(RoundUp(width))
    , m_height(RoundUp(height))
    , m_memory(size_t(m_width) * m_height * sizeof(uint32_t), true)
{
}

bool WindowStore::Fits(int width, int height) const
{
    const int64_t needed = int64_t(RoundUp(width)) * RoundUp(height);
    return width <= m_width && height <= m_height && int64_t(m_width) * m_height <= 2 * needed;
}
