#include "platform/kernel/Handles.h"

#include "platform/kernel/MachineState.h"

#include <algorithm>
#include <mutex>
#include <vector>

namespace {

// A handle: 11 bits of generation, 18 bits of index, two 0 bits. The generation
// is never 0, so neither is a handle.
constexpr uint32_t kIndexBits = 18;
constexpr uint32_t kMaxIndex = (1u << kIndexBits) - 1;
constexpr uint32_t kMaxGeneration = (1u << 11) - 1;

struct Slot {
    HandleObject* object = nullptr;
    uint32_t generation = 1;
    uint32_t nextFree = 0;
};

struct HandleTable {
    std::mutex lock;
    std::vector<Slot> slots { 1 }; // index 0 ends the list of free slots
    uint32_t firstFree = 0;
    uint32_t lastFree = 0;

    Slot* Find(HANDLE handle)
    {
        const uintptr_t number = reinterpret_cast<uintptr_t>(handle);
        if (number >> 31 || number & 3)
            return nullptr;
        const uint32_t index = (number >> 2) & kMaxIndex;
        if (index >= slots.size())
            return nullptr;
        Slot& slot = slots[index];
        return slot.object && slot.generation == number >> (kIndexBits + 2) ? &slot : nullptr;
    }
};

// Never destroyed: threads may still run while the process ends.
HandleTable& Table()
{
    static HandleTable* table = new HandleTable;
    return *table;
}

// Searches and registry keys have closing calls of their own.
bool IsClosedByCloseHandle(ObjectKind kind)
{
    return kind < ObjectKind::Search || kind == ObjectKind::PowerRequest;
}

bool Remove(HANDLE handle, bool (*accepts)(ObjectKind kind, ObjectKind wanted), ObjectKind wanted)
{
    HandleTable& table = Table();
    HandleObject* object = nullptr;
    {
        std::lock_guard hold(table.lock);
        Slot* slot = table.Find(handle);
        if (slot && accepts(slot->object->Kind(), wanted)) {
            object = std::exchange(slot->object, nullptr);
            slot->generation = slot->generation == kMaxGeneration ? 1 : slot->generation + 1;
            // The slot freed last is used last, so that old handles stay invalid for long.
            const uint32_t index = uint32_t(slot - table.slots.data());
            slot->nextFree = 0;
            if (table.lastFree)
                table.slots[table.lastFree].nextFree = index;
            else
                table.firstFree = index;
            table.lastFree = index;
        }
    }
    if (!object) {
        SetLastError(ERROR_INVALID_HANDLE);
        return false;
    }
    object->Release();
    return true;
}

} // namespace

HANDLE AddHandle(HandleObject* object)
{
    HandleTable& table = Table();
    {
        std::lock_guard hold(table.lock);
        uint32_t index = table.firstFree;
        if (index) {
            table.firstFree = table.slots[index].nextFree;
            if (!table.firstFree)
                table.lastFree = 0;
        } else if (table.slots.size() <= kMaxIndex) {
            index = uint32_t(table.slots.size());
            table.slots.emplace_back();
        }
        if (index) {
            Slot& slot = table.slots[index];
            slot.object = object;
            return reinterpret_cast<HANDLE>(uintptr_t(slot.generation << (kIndexBits + 2) | index << 2));
        }
    }
    object->Release();
    SetLastError(ERROR_TOO_MANY_OPEN_FILES);
    return nullptr;
}

ObjectRef<HandleObject> FindObject(HANDLE handle)
{
    HandleTable& table = Table();
    {
        std::lock_guard hold(table.lock);
        if (Slot* slot = table.Find(handle)) {
            slot->object->AddRef();
            return ObjectRef<HandleObject>(slot->object);
        }
    }
    SetLastError(ERROR_INVALID_HANDLE);
    return {};
}

bool RemoveHandle(HANDLE handle, ObjectKind kind)
{
    return Remove(
        handle, [](ObjectKind found, ObjectKind wanted) { return found == wanted; }, kind);
}

int CountHandles()
{
    HandleTable& table = Table();
    std::lock_guard hold(table.lock);
    return int(
        std::count_if(table.slots.begin(), table.slots.end(), [](const Slot& slot) { return slot.object != nullptr; }));
}

BOOL WINAPI CloseHandle(HANDLE object)
{
    return Remove(object, [](ObjectKind found, ObjectKind) { return IsClosedByCloseHandle(found); }, {});
}
