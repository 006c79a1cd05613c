#pragma once

#include <cstddef>
#include <cstdint>

// The collector's stack of blocks beside the machine stack. Each segment begins with
// a header, so an address belongs to one segment, also when it is a segment's end.
class ScratchMemory {
public:
    ~ScratchMemory() { Pop(nullptr); }

    void* Push(size_t bytes);
    void* Top() const { return m_top; }
    void Pop(void* address);

    // Calls visit(start, bytes) for what is in use.
    template <class Visit> void ForEachRange(Visit visit) const
    {
        char* top = m_top;
        for (const Segment* segment = m_segment; segment; segment = segment->previous) {
            visit(segment->Start(), size_t(top - segment->Start()));
            top = segment->previousTop;
        }
    }

private:
    struct Segment {
        Segment* previous;
        char* previousTop;
        uint64_t pages;

        char* Start() const { return const_cast<char*>(reinterpret_cast<const char*>(this + 1)); }
        char* End() const { return const_cast<char*>(reinterpret_cast<const char*>(this)) + pages * 4096; }
    };

    Segment* m_segment = nullptr;
    char* m_top = nullptr;
};
