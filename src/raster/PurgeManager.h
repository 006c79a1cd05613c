#pragma once

#include "memory/FixedSizeHeap.h"
#include "memory/HeldMemory.h"
#include "memory/Locks.h"
#include "memory/PageHeap.h"

#include <atomic>
#include <cstdint>

class PurgeManager;

// Pixels that can be given up, because they can be made again.
//
// An item is registered while it has pixels. What it stands for acquires them while they
// are in use; the manager frees those that nobody has used for a while, or all of them when
// memory is short. Main thread only.
class PurgeableItem {
public:
    enum Kind : uint32_t {
        kCharacterPixels = 1, // of a decoded bitmap tag or image file
        kMipLevel = 2,
        kCreatedBitmap = 3, // surfaces, from here on; see SurfaceOwnerLink
        kOwnCopyOfImage = 4,
        kFilterSurface = 5,
        kScaledCopy = 6,
        kCopiedBitmap = 7,
        kGpuCopy = 8,
        kCacheSurface = 12,
        kMaxKind = 14,
    };

    // The manager may be null: then nobody counts or purges the item.
    PurgeableItem(PurgeManager* manager, Kind kind)
        : m_manager(manager)
        , m_kind(kind)
    {
    }
    virtual ~PurgeableItem() { Unregister(); }
    PurgeableItem(const PurgeableItem&) = delete;
    PurgeableItem& operator=(const PurgeableItem&) = delete;

    virtual size_t GetByteSize() const = 0;
    virtual bool CanPurge() const { return false; }
    virtual void Purge() { } // unregisters the item
    virtual void Restore() { }

    Kind GetKind() const { return m_kind; }
    PurgeManager* GetManager() const { return m_manager; }
    bool IsRegistered() const { return m_isRegistered; }
    void Register(); // as the last used one; anew, with its present size, when it is there already
    void Unregister();
    void Touch(); // it was used

private:
    friend class PurgeManager;

    PurgeManager* m_manager;
    const Kind m_kind;
    bool m_isRegistered = false;
    uint32_t m_age = 0; // the clock when it was used last
    size_t m_bytes = 0; // as it was counted
    PurgeableItem* m_newer = nullptr;
    PurgeableItem* m_older = nullptr;
};

// All purgeable pixels of a player, by their last use.
class PurgeManager : public FixedObject, MemoryStatusListener {
public:
    static constexpr uint32_t kAgeLimit = 300; // frames
    static constexpr uint32_t kEverything = 0xffffffff;

    explicit PurgeManager(Collector* collector);
    ~PurgeManager() override; // items that still exist are on their own
    PurgeManager(const PurgeManager&) = delete;
    PurgeManager& operator=(const PurgeManager&) = delete;

    uint32_t NextFrame(); // the clock; purges what has grown too old

    // Purges what was used last before the clock had that value; the bytes that it held.
    size_t PurgeOlderThan(uint32_t age);
    size_t PurgeBytes(size_t bytes); // the oldest first, until so many are free

    // Kind 0: of all kinds.
    size_t GetBytes(int kind = 0) const { return m_bytes[kind]; }
    int GetCount(int kind) const { return m_counts[kind]; }

private:
    friend class PurgeableItem;

    void Register(PurgeableItem& item);
    void Unregister(PurgeableItem& item);
    void Touch(PurgeableItem& item);
    void LinkNewest(PurgeableItem& item);
    void Unlink(PurgeableItem& item);
    size_t Walk(uint32_t age, size_t bytes);
    void OnMemoryStatus(int status) override;
    void NoteHeldMemory();

    uint32_t m_clock = 0;
    size_t m_bytes[PurgeableItem::kMaxKind + 1] = {}; // 0: all
    int m_counts[PurgeableItem::kMaxKind + 1] = {};
    PurgeableItem* m_newest = nullptr;
    PurgeableItem* m_oldest = nullptr;
    PurgeableItem* m_next = nullptr; // of a walk under way
    bool m_isWalking = false;
    HeldMemory m_heldMemory; // of loaded movies
    CriticalSectionLock m_lock;
    const uint32_t m_thread;
    std::atomic<bool> m_isMemoryShort { false }; // another thread ran short of it
};
