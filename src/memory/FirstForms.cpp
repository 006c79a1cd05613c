// Simple forms behind Collector.h, until the real ones follow.

#include "memory/Collector.h"
#include "memory/PlayerEntryGuard.h"

#include <cstring>
#include <map>
#include <mutex>
#include <vector>

namespace {

// Keeps collected memory in a table of blocks sorted by start address, and answers from that table
// which block, size, flags and collector an address belongs to. Allocation enters a block through
// TakeBlock, and Collector::Free, which first clears any weak handle, takes it out again through
// GiveBlock. No collection runs here, so blocks go back only by that explicit call. Reference
// counts are kept but never bring an object to its end.
struct Block {
    size_t size;
    Collector* collector;
    uint32_t flags;
};

std::recursive_mutex s_mutex;
std::map<uintptr_t, Block>& Blocks()
{
    static auto* blocks = new std::map<uintptr_t, Block>;
    return *blocks;
}

void* TakeBlock(size_t size, uint32_t flags, Collector* collector, uint32_t gcFlags)
{
    // Rounds up to a multiple of 16, so 20 becomes 32; the table and GetSize know only the rounded
    // size.
    size = (size + 15) / 16 * 16;
    void* const block = FixedAlloc(size, flags);
    std::lock_guard guard(s_mutex);
    if (block)
        Blocks()[uintptr_t(block)] = { size, collector, gcFlags };
    return block;
}

// The caller holds s_mutex. upper_bound gives the first block that starts after the address, so
// the one before it is the only candidate. With blocks at 0x1000 (32 bytes) and 0x2000, 0x1010
// finds the first, while 0x1020 lies past its end and finds none.
std::map<uintptr_t, Block>::iterator FindBlock(const void* address)
{
    auto& blocks = Blocks();
    auto found = blocks.upper_bound(uintptr_t(address));
    if (found == blocks.begin())
        return blocks.end();
    --found;
    return uintptr_t(address) < found->first + found->second.size ? found : blocks.end();
}

// Needs the exact start of the block, since erase goes by key and does not search for an enclosing
// block as FindBlock does.
void GiveBlock(void* block)
{
    std::lock_guard guard(s_mutex);
    Blocks().erase(uintptr_t(block));
    FixedFree(block);
}

} // namespace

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

// The pointer stays usable after the lock is dropped, because map entries do not move when others
// come or go. It ends when this block is given back.
static const Block* CollectedBlock(const void* object)
{
    std::lock_guard guard(s_mutex);
    auto found = FindBlock(object);
    return found == Blocks().end() || !found->second.collector ? nullptr : &found->second;
}

CountedGCObject::CountedGCObject()
{
    // An object outside collected memory, such as one on the stack, gets 0, which CountWordOf
    // takes as "not counted".
    countWord = CollectedBlock(this) ? 1 : 0;
}
CountedGCObject::~CountedGCObject()
{
    countWord = 0;
}

// Clears the three low tag bits, then yields the count word 8 bytes into the object, or null where
// the count must not change: no counted block, a count of 0, or a sticky one.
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
    // The count is the low byte. Going from 254 to 255 also sets the sticky bit, after which
    // CountWordOf returns null, so the byte never carries into the bits above it.
    if (word && (++*word & 255) == 255)
        *word |= kCountSticky;
}

void DecrementCount(void* object)
{
    uint32_t* word = CountWordOf(object);
    // Stops at 1, because 0 would mean "not counted" and later increments would be ignored.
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
bool Collector::IsOnOwnThread() const
{
    return true;
}
Collector* Collector::Of(const void* address)
{
    const Block* block = CollectedBlock(address);
    return block ? block->collector : nullptr;
}

void* Collector::Alloc(size_t size, uint32_t flags)
{
    uint32_t fixedFlags = 0;
    // Each of these kinds asks for zeroed memory; without them no zero fill is requested.
    // TakeBlock stores the original flags too, as CountWordOf tests kGCCounted later.
    if (flags & (kGCFinalize | kGCCounted | kGCExactTrace | kGCZeroFill))
        fixedFlags |= kZeroFill;
    if (flags & kGCMayFail)
        fixedFlags |= kMayFail;
    return TakeBlock(size, fixedFlags, this, flags);
}

void* Collector::AllocExtra(size_t size, size_t extra, uint32_t flags)
{
    // Refuses a sum that wraps or reaches 4 GiB, even with kGCMayFail: 24 + 0xFFFFFFF0 is
    // 0x100000008, whose upper half is 1.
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
    // The handle outlives its object, so its target is zeroed before the memory goes. Dropping the
    // entry lets a later object at the same address get a handle of its own.
    auto handle = WeakHandles().find(object);
    if (handle != WeakHandles().end()) {
        handle->second->m_target = 0;
        WeakHandles().erase(handle);
    }
    GiveBlock(object);
}

size_t Collector::GetSize(const void* object)
{
    // The address must lie in a collected block, since the lookup's null is not tested here.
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
    // Without interior, only the start counts, tag bits aside: for a block at 0x1000, 0x1005 is
    // accepted and 0x1008 is not.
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
    // The new object is counted up before the old one goes down. If both are the same with count
    // 1, it goes to 2 and back to 1; the other way round, the decrement would stop at 1 and the
    // count would end at 2.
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

// Offsets are in bytes, count is in 4-byte slots. The copy allows overlap, and the source is
// cleared before the destination is written: moving two slots of A, B, C from 0 to 4 gives 0, A,
// B, where clearing last would wipe A.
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
    // An odd count leaves the middle slot alone: 5 slots take 2 swaps.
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
        // Memory comes from the object's own collector, whichever one was asked, so the object
        // must lie in a collected block. No zero fill is requested, hence the target is set at
        // once.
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
// Frees from the top down to and including this address: after pushing A, B and C, popping B frees
// C and B. An address that is not on this thread's stack empties it.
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

// Shared by all collectors. Places fill from the front and are never vacated, so an index means
// the same word in save and restore, and a registered word must stay readable from then on.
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
    // An empty place saves 0, so a word registered between save and restore is set to 0 by the
    // restore.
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
// Only notes the range, without copying or owning the memory; nothing here scans it.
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
