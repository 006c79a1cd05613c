// Simple forms behind the headers of this folder, until the real ones follow.

#include "memory/Collector.h"
#include "memory/Locks.h"
#include "memory/MemoryHooks.h"
#include "memory/PlayerEntryGuard.h"

#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

static void TraceToStandardError(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    vfprintf(stderr, format, arguments);
    va_end(arguments);
}

static uint64_t SteadyMs()
{
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

constinit MemoryHooks memoryHooks = { TraceToStandardError, SteadyMs };
void SetMemoryHooks(const MemoryHooks& hooks)
{
    memoryHooks = hooks;
}
SpinLockWord PlayerEntryLock;
MemoryTestSwitches memoryTest;

void SpinLockWord::LockSlowly()
{
    while (!TryLock())
        std::this_thread::yield();
}

void HeapCheckFailed(const char* reason)
{
    fprintf(stderr, "Inconsistent heap state: %s\n", reason);
    abort();
}

// --- Pages and blocks

namespace {

struct Block {
    size_t size;
    Collector* collector;
    uint32_t flags;
};

constexpr size_t kArenaSize = 256 << 20;
alignas(4096) char s_arena[kArenaSize];
char* s_arenaTop = s_arena;
std::recursive_mutex s_mutex;
std::map<uintptr_t, Block>& Blocks()
{
    static auto* blocks = new std::map<uintptr_t, Block>;
    return *blocks;
}
std::map<size_t, std::vector<char*>>& FreeBlocks()
{
    static auto* blocks = new std::map<size_t, std::vector<char*>>;
    return *blocks;
}
PageHeap s_heap;
PageHeap* s_current;
std::vector<MemoryStatusListener*>* s_listeners;
uint32_t s_pagesInUse;
int s_status;
int s_frames;

thread_local HeapEntryFrame* t_frame;
thread_local CollectorEntryScope* t_scope;
thread_local Collector* t_collector;
thread_local std::unique_ptr<std::vector<AbortableLock*>> t_locks;

void* TakeBlock(size_t size, uint32_t flags, Collector* collector = nullptr, uint32_t gcFlags = 0)
{
    if (!s_current)
        HeapCheckFailed("No heap");
    size = size <= 2032 ? (size + 15) / 16 * 16 + (size == 0) * 16 : (size + 4095) / 4096 * 4096;
    std::lock_guard guard(s_mutex);
    char* block = nullptr;
    auto& free = FreeBlocks()[size];
    if (!free.empty()) {
        block = free.back();
        free.pop_back();
    } else {
        if (size > 2032)
            s_arenaTop = s_arena + (s_arenaTop - s_arena + 4095) / 4096 * 4096;
        else if ((s_arenaTop - s_arena) % 4096 == 0)
            s_arenaTop += 16;
        if (size > size_t(s_arena + kArenaSize - s_arenaTop)) {
            if (flags & kMayFail)
                return nullptr;
            PageHeap::Abort();
        }
        block = s_arenaTop;
        s_arenaTop += size;
    }
    if (flags & kZeroFill)
        memset(block, 0, size);
    Blocks()[uintptr_t(block)] = { size, collector, gcFlags };
    s_pagesInUse += (size + 4095) / 4096;
    return block;
}

std::map<uintptr_t, Block>::iterator FindBlock(const void* address)
{
    auto& blocks = Blocks();
    auto found = blocks.upper_bound(uintptr_t(address));
    if (found == blocks.begin())
        return blocks.end();
    --found;
    return uintptr_t(address) < found->first + found->second.size ? found : blocks.end();
}

void GiveBlock(void* block)
{
    std::lock_guard guard(s_mutex);
    auto found = Blocks().find(uintptr_t(block));
    if (found == Blocks().end())
        HeapCheckFailed("Bad free");
    s_pagesInUse -= (found->second.size + 4095) / 4096;
    FreeBlocks()[found->second.size].push_back(static_cast<char*>(block));
    Blocks().erase(found);
}

} // namespace

bool PageHeap::Create()
{
    s_heap.pageSize = 4096;
    s_current = &s_heap;
    return true;
}

void PageHeap::Destroy()
{
    s_current = nullptr;
}
PageHeap* PageHeap::Get()
{
    return s_current;
}
void* PageHeap::AllocPages(uint32_t pages, uint32_t flags)
{
    return TakeBlock(size_t(pages) * 4096, flags);
}
void PageHeap::FreePages(void* first, uint32_t pages)
{
    GiveBlock(first);
}
uint32_t PageHeap::PagesInUse() const
{
    return s_pagesInUse;
}
uint32_t PageHeap::TotalPages() const
{
    return s_pagesInUse;
}
int PageHeap::Status() const
{
    return s_status;
}

void PageHeap::AddStatusListener(MemoryStatusListener* listener)
{
    if (!s_listeners)
        s_listeners = new std::vector<MemoryStatusListener*>;
    s_listeners->push_back(listener);
}

void PageHeap::RemoveStatusListener(MemoryStatusListener* listener)
{
    if (s_listeners)
        std::erase(*s_listeners, listener);
}

bool PageHeap::IsEntryRefused()
{
    return !s_current || (s_status == kMemoryAbort && !t_frame);
}

void PageHeap::Abort()
{
    s_status = kMemoryAbort;
    if (s_listeners) {
        for (MemoryStatusListener* listener : std::vector(*s_listeners))
            listener->OnMemoryStatus(kMemoryAbort);
    }
    HeapEntryFrame* const frame = t_frame;
    if (!frame)
        HeapCheckFailed("Failed to abort");
    while (t_locks && t_locks->size() > frame->m_heldLocks)
        t_locks->back()->Unlock();
    while (t_scope != frame->m_scope)
        t_scope->End();
    vmLongJmp(frame->jumpBuffer, 1);
}

void AbortTooLarge()
{
    memoryHooks.trace("Implementation limit exceeded: attempting to allocate too-large object\n");
    PageHeap::Abort();
}

void* AllocCodeMemory(size_t size, uint32_t flags)
{
    return TakeBlock(size, flags);
}
bool CommitCodeMemory(void* address, size_t size)
{
    return true;
}
bool SetCodeMemoryExecutable(void* address, size_t size, bool executable)
{
    return false;
}
void FreeCodeMemory(void* address, size_t size)
{
    GiveBlock(address);
}

void* FixedAlloc(size_t size)
{
    return TakeBlock(size, 0);
}
void* FixedAlloc(size_t size, uint32_t flags)
{
    return TakeBlock(size, flags);
}

void* FixedNewArray(size_t count, size_t elementSize, uint32_t flags)
{
    size_t size;
    if (__builtin_mul_overflow(count, elementSize, &size) || size >> 32)
        AbortTooLarge();
    return TakeBlock(size, flags);
}

uint32_t* FixedNewWordArray(size_t count, uint32_t flags)
{
    return static_cast<uint32_t*>(FixedNewArray(count, 4, flags));
}

void FixedFree(void* block)
{
    if (block && s_current)
        GiveBlock(block);
}

size_t FixedSizeHeap::GetSize(const void* block)
{
    std::lock_guard guard(s_mutex);
    return FindBlock(block)->second.size;
}

void* FixedSizeHeap::FindBlockStart(const void* address)
{
    std::lock_guard guard(s_mutex);
    auto found = FindBlock(address);
    return found == Blocks().end() || found->second.collector ? nullptr : FromWord<void>(uint32_t(found->first));
}

FixedSizeClass::FixedSizeClass(size_t itemSize)
    : m_itemSize(itemSize)
{
}
FixedSizeClass::~FixedSizeClass() = default;
void* FixedSizeClass::Alloc(uint32_t flags)
{
    return FixedAlloc(m_itemSize, flags);
}
void FixedSizeClass::Free(void* item)
{
    FixedFree(item);
}
void FixedSizeClass::FreeItemUnlocked(void* item)
{
    FixedFree(item);
}

void* FixedMallocCallback(size_t size)
{
    return FixedAlloc(size, kMayFail);
}
void* FixedCallocCallback(size_t size)
{
    return FixedAlloc(size, kMayFail | kZeroFill);
}
int FixedFreeCallback(void* block)
{
    FixedFree(block);
    return 0;
}
int RandomSeedCallback()
{
    return int(memoryHooks.clockMs());
}

// --- Locks

static std::vector<AbortableLock*>& Held()
{
    if (!t_locks)
        t_locks = std::make_unique<std::vector<AbortableLock*>>();
    return *t_locks;
}

AbortableLock::~AbortableLock() = default;

void AbortableLock::Lock()
{
    Enter();
    Held().push_back(this);
}

void AbortableLock::Unlock()
{
    auto& held = Held();
    for (size_t i = held.size(); i-- > 0;) {
        if (held[i] == this) {
            held.erase(held.begin() + i);
            Leave();
            return;
        }
    }
    MemoryAssert(false);
}

bool AbortableLock::IsHeldByCaller() const
{
    for (AbortableLock* lock : Held()) {
        if (lock == this)
            return true;
    }
    return false;
}

struct CriticalSectionLock::Section {
    std::recursive_mutex mutex;
};
CriticalSectionLock::CriticalSectionLock()
    : m_section(new Section)
{
}
CriticalSectionLock::~CriticalSectionLock()
{
    Destroy();
}
void CriticalSectionLock::Destroy()
{
    delete m_section;
    m_section = nullptr;
}
bool CriticalSectionLock::IsBusy()
{
    if (!m_section->mutex.try_lock())
        return true;
    m_section->mutex.unlock();
    return false;
}
void CriticalSectionLock::Enter()
{
    m_section->mutex.lock();
}
void CriticalSectionLock::Leave()
{
    m_section->mutex.unlock();
}

// --- Entries

HeapEntryFrame::HeapEntryFrame()
    : m_outer(t_frame)
    , m_scope(t_scope)
    , m_heldLocks(t_locks ? t_locks->size() : 0)
{
    t_frame = this;
    std::lock_guard guard(s_mutex);
    s_frames++;
}

HeapEntryFrame::~HeapEntryFrame()
{
    t_frame = m_outer;
    std::lock_guard guard(s_mutex);
    if (--s_frames == 0)
        s_status = 0;
}

HeapEntryFrame* HeapEntryFrame::Current()
{
    return t_frame;
}

CollectorEntryScope::CollectorEntryScope(Collector* collector)
    : m_outer(t_scope)
    , m_collector(collector)
{
    t_scope = this;
    t_collector = collector;
    if (collector)
        collector->SaveUnwindWords(m_unwindWords);
}

void CollectorEntryScope::End()
{
    if (m_collector)
        m_collector->RestoreUnwindWords(m_unwindWords);
    t_scope = m_outer;
    t_collector = m_outer ? m_outer->m_collector : nullptr;
}

FpuStateSaver::FpuStateSaver(const void* player)
{
    const uint16_t control = 0x027f;
    const uint32_t mxcsr = 0x1f80;
    asm volatile("fnsave %0\n fldcw %2\n stmxcsr %1\n ldmxcsr %3"
                 : "=m"(m_x87), "=m"(m_mxcsr)
                 : "m"(control), "m"(mxcsr));
}

FpuStateSaver::~FpuStateSaver()
{
    asm volatile("frstor %0\n ldmxcsr %1" : : "m"(m_x87), "m"(m_mxcsr));
}

[[gnu::noinline]] bool PlayerEntryGuard::RunBody(GuardedPlayer* player, void (*body)(void*), void* context)
{
    if (player && player->ShouldAbort()) {
        player->AbortPlayer();
        return false;
    }
    PlayerEntryLock.Lock();
    if (PageHeap::IsEntryRefused()) {
        PlayerEntryLock.Unlock();
        return false;
    }
    HeapEntryFrame frame;
    PlayerEntryLock.Unlock();
    if (player)
        player->entryDepth++;
    const bool unwound = vmSetJmp(frame.jumpBuffer) != 0;
    if (!unwound) {
        CollectorEntryScope scope(player ? player->GetCollector() : nullptr);
        FpuStateSaver fpu(player);
        body(context);
    }
    if (player)
        player->entryDepth--;
    return !unwound;
}

// --- Collector

bool CollectedObject::gcTrace(Collector*, uint32_t)
{
    return false;
}
void* CollectedObject::operator new(size_t size, Collector* collector, uint32_t flags, size_t extra) noexcept
{
    return collector->AllocExtra(size, extra, flags);
}
void CollectedObject::operator delete(void* object)
{
    Collector::Free(object);
}

static const Block* CollectedBlock(const void* object)
{
    std::lock_guard guard(s_mutex);
    auto found = FindBlock(object);
    return found == Blocks().end() || !found->second.collector ? nullptr : &found->second;
}

CountedGCObject::CountedGCObject()
{
    countWord = CollectedBlock(this) ? 1 : 0;
}
CountedGCObject::~CountedGCObject()
{
    countWord = 0;
}

static uint32_t* CountWordOf(void*& object)
{
    object = reinterpret_cast<void*>(uintptr_t(object) & ~uintptr_t(7));
    const Block* block = CollectedBlock(object);
    if (!block || !(block->flags & kGCCounted))
        return nullptr;
    uint32_t* word = reinterpret_cast<uint32_t*>(static_cast<char*>(object) + 8);
    return *word == 0 || (*word & kCountSticky) ? nullptr : word;
}

void IncrementCount(void* object)
{
    uint32_t* word = CountWordOf(object);
    if (word && (++*word & 255) == 255)
        *word |= kCountSticky;
}

void DecrementCount(void* object)
{
    uint32_t* word = CountWordOf(object);
    if (word && (*word & 255) > 1)
        --*word;
}

void MakePermanent(void* object)
{
    if (uint32_t* word = CountWordOf(object))
        *word |= kCountSticky;
}

void ZeroRefTable::Add(void*) { }
void ZeroRefTable::Remove(void*) { }

Collector::Collector() = default;
Collector::~Collector() = default;
Collector* Collector::Current()
{
    return t_collector;
}
Collector* Collector::Of(const void* address)
{
    const Block* block = CollectedBlock(address);
    return block ? block->collector : nullptr;
}

void* Collector::Alloc(size_t size, uint32_t flags)
{
    uint32_t fixedFlags = 0;
    if (flags & (kGCFinalize | kGCCounted | kGCExactTrace | kGCZeroFill))
        fixedFlags |= kZeroFill;
    if (flags & kGCMayFail)
        fixedFlags |= kMayFail;
    return TakeBlock(size, fixedFlags, this, flags);
}

void* Collector::AllocExtra(size_t size, size_t extra, uint32_t flags)
{
    if (__builtin_add_overflow(size, extra, &size) || size >> 32)
        AbortTooLarge();
    return Alloc(size, flags);
}

static std::map<void*, WeakHandle*>& WeakHandles()
{
    static auto* handles = new std::map<void*, WeakHandle*>;
    return *handles;
}

void Collector::Free(void* object)
{
    if (!object)
        return;
    auto handle = WeakHandles().find(object);
    if (handle != WeakHandles().end()) {
        handle->second->m_target = 0;
        WeakHandles().erase(handle);
    }
    GiveBlock(object);
}

size_t Collector::GetSize(const void* object)
{
    return CollectedBlock(object)->size;
}
void* Collector::FindObjectStart(const void* address)
{
    return FindLiveObjectStart(address, true);
}

void* Collector::FindLiveObjectStart(const void* address, bool interior)
{
    std::lock_guard guard(s_mutex);
    auto found = FindBlock(address);
    if (found == Blocks().end() || found->second.collector != this)
        return nullptr;
    return interior || (uintptr_t(address) & ~uintptr_t(7)) == found->first ? FromWord<void>(uint32_t(found->first))
                                                                            : nullptr;
}

void Collector::WriteBarrier(Collector*, const void*, uint32_t* slot, uint32_t word)
{
    *slot = word;
}
void Collector::WriteBarrierCounted(Collector*, const void*, uint32_t* slot, uint32_t word)
{
    const uint32_t old = *slot;
    IncrementCount(FromWord<void>(word));
    *slot = word;
    DecrementCount(FromWord<void>(old));
}
void WriteBarrierSlot(uint32_t* slot, uint32_t word)
{
    *slot = word;
}
void WriteBarrierCountedSlot(uint32_t* slot, uint32_t word)
{
    Collector::WriteBarrierCounted(nullptr, nullptr, slot, word);
}
void ReleaseCountedAtom(uint32_t* slot)
{
    const uint32_t old = *slot;
    *slot = 0;
    DecrementCount(FromWord<void>(old));
}

void Collector::MoveSlots(void* container, uint32_t destination, uint32_t source, uint32_t count, bool clearSource)
{
    char* const base = static_cast<char*>(container);
    const std::vector<char> words(base + source, base + source + size_t(count) * 4);
    if (clearSource)
        memset(base + source, 0, words.size());
    memcpy(base + destination, words.data(), words.size());
}

void Collector::ReverseSlots(void* block, uint32_t offset, uint32_t count)
{
    uint32_t* const words = reinterpret_cast<uint32_t*>(static_cast<char*>(block) + offset);
    for (uint32_t i = 0; i < count / 2; i++)
        std::swap(words[i], words[count - 1 - i]);
}

void Collector::PushWorkItem(void*) { }
void Collector::TraceObject(const void*) { }
void Collector::TraceAtom(uint32_t) { }
void Collector::TraceWord(uint32_t) { }

WeakHandle* Collector::GetWeakHandle(void* object)
{
    if (!object)
        return nullptr;
    WeakHandle*& handle = WeakHandles()[object];
    if (!handle) {
        handle = static_cast<WeakHandle*>(Of(object)->Alloc(sizeof(WeakHandle), 0));
        handle->m_target = ToWord(object);
    }
    return handle;
}

void* WeakHandle::Get(const WeakHandle* handle)
{
    return handle ? FromWord<void>(handle->m_target) : nullptr;
}

static std::vector<void*>& Scratch()
{
    static thread_local std::vector<void*> blocks;
    return blocks;
}
void* Collector::ScratchPush(size_t bytes)
{
    Scratch().push_back(FixedAlloc(bytes));
    return Scratch().back();
}
void* Collector::ScratchTop() const
{
    return Scratch().empty() ? nullptr : Scratch().back();
}
void Collector::ScratchPop(void* address)
{
    while (!Scratch().empty()) {
        void* const last = Scratch().back();
        FixedFree(last);
        Scratch().pop_back();
        if (last == address)
            break;
    }
}

static uintptr_t* s_unwindWords[8];
void Collector::AddUnwindWord(uintptr_t* word)
{
    for (uintptr_t*& place : s_unwindWords) {
        if (!place || place == word) {
            place = word;
            return;
        }
    }
    MemoryAssert(false);
}
void Collector::SaveUnwindWords(uintptr_t out[8]) const
{
    for (int i = 0; i < 8; i++)
        out[i] = s_unwindWords[i] ? *s_unwindWords[i] : 0;
}
void Collector::RestoreUnwindWords(const uintptr_t saved[8])
{
    for (int i = 0; i < 8; i++) {
        if (s_unwindWords[i])
            *s_unwindWords[i] = saved[i];
    }
}

void Collector::CollectNow() { }
void Collector::RequestCollection() { }
double Collector::Imminence() const
{
    return 0;
}
bool Collector::IsMarked(const void*)
{
    return true;
}
void Collector::SignalExternalAlloc(size_t) { }
void Collector::SignalExternalFree(size_t) { }

CollectorRoot::CollectorRoot(Collector* collector)
    : CollectorRoot(collector, nullptr, 0)
{
}
CollectorRoot::CollectorRoot(Collector* collector, const void* start, size_t bytes)
    : m_collector(collector)
    , m_start(start)
    , m_bytes(bytes)
{
}
CollectorRoot::~CollectorRoot() = default;
bool CollectorRoot::gcTrace(Collector*, uint32_t)
{
    return false;
}
void CollectorRoot::SetRange(const void* start, size_t bytes)
{
    m_start = start;
    m_bytes = bytes;
}

CollectorCallback::CollectorCallback(Collector* collector)
    : m_collector(collector)
    , m_next(nullptr)
{
}
CollectorCallback::~CollectorCallback() = default;
