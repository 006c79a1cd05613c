#pragma once

#include <cstddef>
#include <type_traits>

// Words of a player that say what is under way: flags, depths, what is the current one. The function
// that sets one puts it back at its end, which an unwound entry never reaches. So PlayerEntryGuard
// gives them the values again that they had when the entry began.
//
// On the players' thread only. They hold no counted references.

void AddEntryMark(void* mark, size_t bytes);             // at rest
void RemoveEntryMarks(const void* object, size_t bytes); // those inside of an object that goes
// Of a player that was cut off in the making only those go that were added since.
size_t CountEntryMarks();
void RemoveEntryMarksAddedSince(size_t count);

template <class... Marks> void AddEntryMarks(Marks&... marks)
{
    static_assert((... && (std::is_trivially_copyable_v<Marks> && sizeof(Marks) <= 8)));
    (AddEntryMark(&marks, sizeof marks), ...);
}

// What ran out of memory has been ended, so that entries may begin again.
void EndMemoryAbort();
