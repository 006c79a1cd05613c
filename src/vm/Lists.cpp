#include "vm/Lists.h"

#include <algorithm>
#include <utility>

namespace {

constexpr uint32_t kItemsTracedAtOnce = 500;
constexpr uint32_t kMaxCapacity = 0x3fffffff;

// A quarter more than asked for, so that adding one by one takes constant time each.
uint32_t GrownCapacity(uint32_t wanted)
{
    const uint64_t capacity = uint64_t(wanted) + wanted / 4;
    if (capacity > kMaxCapacity)
        AbortTooLarge();
    return uint32_t(capacity);
}

// Places in front of a list that gets count items there. Short lists move as fast as that.
uint32_t FrontRoom(uint32_t length, uint32_t count)
{
    constexpr uint32_t kShort = 64;
    const uint32_t more = length < kShort ? 0 : std::min(length / 2, kMaxListLength - length);
    return std::max(count, more);
}

uint32_t CheckedSum(uint32_t a, uint32_t b)
{
    const uint64_t sum = uint64_t(a) + b;
    if (sum > kMaxListLength)
        AbortTooLarge();
    return uint32_t(sum);
}

} // namespace

// --- ListData

template <class Items> bool ListData<Items>::gcTrace(Collector* collector, uint32_t cursor)
{
    const uint32_t begin = cursor * kItemsTracedAtOnce;
    const uint32_t end = std::min(begin + kItemsTracedAtOnce, length);
    for (uint32_t i = begin; i < end; i++)
        Items::Trace(collector, items[i]);
    return end < length;
}

// --- CollectedList

template <class Items>
void CollectedList<Items>::init(Collector* collector, uint32_t capacity, const uint32_t* values, uint32_t count)
{
    destroy();
    capacity = std::max({ capacity, count, kMinListCapacity });
    if (capacity > kMaxCapacity)
        AbortTooLarge();
    m_data = new (collector, kGCRecord, size_t(capacity) * sizeof(uint32_t)) Data;
    for (uint32_t i = 0; i < count; i++)
        addWord(values[i]);
}

template <class Items> void CollectedList<Items>::reallocate(uint32_t capacity)
{
    Data* const old = m_data;
    Collector* const collector = old ? Collector::Of(old) : Collector::Current();
    Data* const data = new (collector, kGCRecord, size_t(capacity) * sizeof(uint32_t)) Data;
    if (old) {
        // The references move as they are: nobody's count changes.
        data->length = std::min(old->length, capacity);
        memcpy(data->items, old->items, data->length * sizeof(uint32_t));
        old->length = 0;
    }
    m_data = data;
    Collector::Free(old);
}

template <class Items> void CollectedList<Items>::grow(uint32_t wanted)
{
    if (wanted > capacity())
        reallocate(std::max(GrownCapacity(wanted), kMinListCapacity));
}

template <class Items> void CollectedList<Items>::setCapacity(uint32_t wanted)
{
    wanted = std::max(wanted, kMinListCapacity);
    if (wanted > kMaxCapacity)
        AbortTooLarge();
    if (wanted == capacity())
        return;
    if (wanted < length())
        setLength(wanted);
    reallocate(wanted);
}

template <class Items> void CollectedList<Items>::addWord(uint32_t word)
{
    const uint32_t index = length();
    grow(CheckedSum(index, 1));
    Items::Init(&m_data->items[index], word);
    m_data->length = index + 1;
}

template <class Items> void CollectedList<Items>::insertWord(uint32_t index, uint32_t word, uint32_t copies)
{
    index = std::min(index, length());
    spliceWords(index, copies, 0, nullptr);
    for (uint32_t i = 0; i < copies; i++)
        Items::Init(&m_data->items[index + i], word);
}

template <class Items>
void CollectedList<Items>::spliceWords(
    uint32_t index, uint32_t insertCount, uint32_t deleteCount, const uint32_t* words)
{
    const uint32_t oldLength = length();
    index = std::min(index, oldLength);
    deleteCount = std::min(deleteCount, oldLength - index);
    const uint32_t newLength = CheckedSum(oldLength - deleteCount, insertCount);
    grow(newLength);

    Data* const data = m_data;
    if (!data)
        return;
    Items::Release(&data->items[index], deleteCount);
    const uint32_t tail = index + deleteCount;
    if (insertCount != deleteCount && tail < oldLength) {
        constexpr uint32_t kWord = sizeof(uint32_t);
        Collector::Of(data)->MoveSlots(data, offsetof(Data, items) + (index + insertCount) * kWord,
            offsetof(Data, items) + tail * kWord, oldLength - tail, true);
    }
    data->length = newLength;
    if (words) {
        for (uint32_t i = 0; i < insertCount; i++)
            Items::Init(&data->items[index + i], words[i]);
    }
}

template <class Items> void CollectedList<Items>::removeAt(uint32_t index)
{
    spliceWords(index, 0, 1, nullptr);
}

template <class Items> int CollectedList<Items>::indexOfWord(uint32_t word) const
{
    for (uint32_t i = 0; i < length(); i++) {
        if (m_data->items[i] == word)
            return int(i);
    }
    return -1;
}

template <class Items> void CollectedList<Items>::setLength(uint32_t newLength)
{
    const uint32_t oldLength = length();
    if (newLength > kMaxListLength)
        AbortTooLarge();
    grow(newLength);
    if (!m_data)
        return;
    if (newLength < oldLength)
        Items::Release(&m_data->items[newLength], oldLength - newLength);
    m_data->length = newLength; // what lies behind is always 0
}

template <class Items> void CollectedList<Items>::reverse()
{
    if (length() > 1)
        Collector::Of(m_data)->ReverseSlots(m_data, offsetof(Data, items), length());
}

template <class Items> void CollectedList<Items>::clear()
{
    if (!m_data)
        return;
    setLength(0);
    if (capacity() > 2 * kMinListCapacity)
        reallocate(kMinListCapacity);
}

template <class Items> void CollectedList<Items>::destroy()
{
    Data* const data = m_data;
    if (!data)
        return;
    Items::Release(data->items, data->length);
    data->length = 0;
    m_data = nullptr;
    Collector::Free(data);
}

template class CollectedList<AtomItems>;
template class CollectedList<PlainItems>;
template class CollectedList<CountedItems>;

// --- AtomList

void AtomList::spliceFromList(
    uint32_t index, uint32_t insertCount, uint32_t deleteCount, const AtomList& other, uint32_t otherIndex)
{
    if (&other != this) {
        spliceValues(index, insertCount, deleteCount, other.length() ? other.items() + otherIndex : nullptr);
        return;
    }
    // The items would move away under the copy.
    AtomList copy;
    copy.init(Collector::Of(data()), insertCount);
    copy.spliceValues(0, insertCount, 0, items() + otherIndex);
    spliceValues(index, insertCount, deleteCount, copy.items());
}

Atom AtomList::removeLast()
{
    if (isEmpty())
        return kUndefinedAtom;
    const Atom last = at(length() - 1);
    removeAt(length() - 1);
    return last;
}

uint32_t AtomList::makeRoomInFront(uint32_t places, uint32_t count)
{
    if (places >= count)
        return places;
    const uint32_t room = FrontRoom(length() - places, count);
    insertWords(0, nullptr, room - places);
    return room;
}

// --- AtomQueue

AtomList& AtomQueue::all()
{
    if (m_front > 0)
        m_list.spliceValues(0, 0, std::exchange(m_front, 0), nullptr);
    return m_list;
}

void AtomQueue::dropFirst(uint32_t count)
{
    for (; count > 0; count--)
        m_list.set(m_front++, Atom(0));
    if (m_front * 2 > m_list.length())
        all();
}

uint32_t AtomQueue::moveFront(uint32_t index, uint32_t insertCount, uint32_t deleteCount)
{
    if (index > 0 || insertCount == deleteCount)
        return deleteCount;
    if (insertCount > deleteCount)
        m_front = m_list.makeRoomInFront(m_front, insertCount - deleteCount) - (insertCount - deleteCount);
    else
        dropFirst(deleteCount - insertCount);
    return insertCount;
}

Atom AtomQueue::removeFirst()
{
    const Atom first = at(0);
    dropFirst(1);
    return first;
}

// --- NumberList

template <class T> typename NumberList<T>::Header* NumberList<T>::headerOf(Block* block)
{
    return reinterpret_cast<Header*>(reinterpret_cast<uint8_t*>(block) - block->removed * sizeof(T)) - 1;
}

template <class T>
typename NumberList<T>::Block* NumberList<T>::allocate(Collector* collector, uint32_t capacity, uint32_t front)
{
    capacity = std::max(capacity, kMinListCapacity) + front;
    if (capacity > kMaxCapacity / (sizeof(T) / sizeof(uint32_t)))
        AbortTooLarge();
    Header* const header = static_cast<Header*>(FixedAlloc(kOverhead + capacity * sizeof(T)));
    header->collector = collector;
    if (collector)
        collector->SignalExternalAlloc(FixedSizeHeap::GetSize(header));
    Block* const block = reinterpret_cast<Block*>(reinterpret_cast<T*>(header + 1) + front);
    block->removed = front;
    block->length = 0;
    return block;
}

template <class T> void NumberList<T>::release(Block* block)
{
    Header* const header = headerOf(block);
    if (header->collector)
        header->collector->SignalExternalFree(FixedSizeHeap::GetSize(header));
    FixedFree(header);
}

template <class T> void NumberList<T>::init(Collector* collector, uint32_t capacity, const T* values, uint32_t count)
{
    destroy();
    m_data = ToWord(allocate(collector, std::max(capacity, count)));
    if (count > 0)
        memcpy(block()->items, values, count * sizeof(T));
    block()->length = count;
}

template <class T> uint32_t NumberList<T>::capacity() const
{
    if (!m_data)
        return 0;
    const size_t bytes = FixedSizeHeap::GetSize(headerOf(block())) - kOverhead;
    return uint32_t(bytes / sizeof(T)) - block()->removed;
}

template <class T> void NumberList<T>::reallocate(uint32_t capacity, uint32_t front)
{
    Block* const old = block();
    Collector* const collector = old ? headerOf(old)->collector : Collector::Current();
    Block* const fresh = allocate(collector, capacity, front);
    if (old) {
        fresh->length = std::min(old->length, capacity);
        memcpy(fresh->items, old->items, fresh->length * sizeof(T));
        release(old);
    }
    m_data = ToWord(fresh);
}

template <class T> void NumberList<T>::grow(uint32_t wanted)
{
    if (wanted > capacity())
        reallocate(GrownCapacity(wanted));
}

template <class T> void NumberList<T>::setCapacity(uint32_t wanted)
{
    wanted = std::max(wanted, kMinListCapacity);
    if (wanted != capacity())
        reallocate(wanted);
}

template <class T> void NumberList<T>::add(T value)
{
    const uint32_t index = length();
    grow(CheckedSum(index, 1));
    block()->items[index] = value;
    block()->length = index + 1;
}

template <class T> void NumberList<T>::insertCopies(uint32_t index, T value, uint32_t copies)
{
    index = std::min(index, length());
    spliceValues(index, copies, 0, nullptr);
    if (copies > 0)
        std::fill_n(block()->items + index, copies, value);
}

// New items in front, of any value. False: the others have to move.
template <class T> bool NumberList<T>::openFront(uint32_t count)
{
    const uint32_t newLength = CheckedSum(length(), count);
    if (!m_data || newLength == count)
        return false;
    if (block()->removed < count) {
        const uint32_t front = FrontRoom(length(), count);
        if (front == count)
            return false;
        reallocate(GrownCapacity(length()), front);
    }
    const uint32_t removed = block()->removed - count;
    m_data -= uint32_t(count * sizeof(T));
    block()->removed = removed;
    block()->length = newLength;
    return true;
}

template <class T>
void NumberList<T>::spliceValues(uint32_t index, uint32_t insertCount, uint32_t deleteCount, const T* values)
{
    index = std::min(index, length());
    deleteCount = std::min(deleteCount, length() - index);
    if (index == 0 && insertCount > deleteCount && openFront(insertCount - deleteCount)) {
        deleteCount = insertCount;
    } else if (index == 0 && insertCount < deleteCount) {
        dropFirst(deleteCount - insertCount);
        deleteCount = insertCount;
    }
    const uint32_t oldLength = length();
    const uint32_t newLength = CheckedSum(oldLength - deleteCount, insertCount);
    grow(newLength);
    if (!m_data)
        return;
    T* const items = block()->items;
    const uint32_t tail = index + deleteCount;
    memmove(items + index + insertCount, items + tail, (oldLength - tail) * sizeof(T));
    if (values)
        memcpy(items + index, values, insertCount * sizeof(T));
    else
        memset(items + index, 0, insertCount * sizeof(T));
    block()->length = newLength;
}

template <class T>
void NumberList<T>::spliceFromList(
    uint32_t index, uint32_t insertCount, uint32_t deleteCount, const NumberList& other, uint32_t otherIndex)
{
    if (&other != this) {
        spliceValues(index, insertCount, deleteCount, insertCount ? other.items() + otherIndex : nullptr);
        return;
    }
    NumberList copy;
    copy.init(nullptr, insertCount, items() + otherIndex, insertCount);
    spliceValues(index, insertCount, deleteCount, copy.items());
}

template <class T> T NumberList<T>::removeAt(uint32_t index)
{
    const T value = at(index);
    spliceValues(index, 0, 1, nullptr);
    return value;
}

template <class T> void NumberList<T>::dropFirst(uint32_t count)
{
    const uint32_t removed = block()->removed + count;
    const uint32_t left = length() - count;
    m_data += uint32_t(count * sizeof(T));
    block()->removed = removed;
    block()->length = left;
}

template <class T> T NumberList<T>::removeFirst()
{
    const T first = at(0);
    dropFirst(1);
    return first;
}

template <class T> int NumberList<T>::indexOf(T value) const
{
    for (uint32_t i = 0; i < length(); i++) {
        if (at(i) == value)
            return int(i);
    }
    return -1;
}

template <class T> void NumberList<T>::setLength(uint32_t newLength)
{
    const uint32_t oldLength = length();
    if (newLength > kMaxListLength)
        AbortTooLarge();
    grow(newLength);
    if (!m_data)
        return;
    if (newLength > oldLength)
        memset(block()->items + oldLength, 0, (newLength - oldLength) * sizeof(T));
    block()->length = newLength;
}

template <class T> void NumberList<T>::reverse()
{
    std::reverse(items(), items() + length());
}

template <class T> void NumberList<T>::clear()
{
    if (m_data && capacity() + block()->removed > 2 * kMinListCapacity) {
        block()->length = 0;
        reallocate(kMinListCapacity);
    }
    if (m_data)
        block()->length = 0;
}

template <class T> void NumberList<T>::destroy()
{
    if (m_data)
        release(block());
    m_data = 0;
}

template class NumberList<uint32_t>;
template class NumberList<int32_t>;
template class NumberList<double>;
