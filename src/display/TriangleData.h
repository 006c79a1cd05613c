#pragma once

#include "memory/Collector.h"
#include "swf/Geometry.h"

#include <cstring>

// The numbers of drawPath and drawTriangles, which the commands of a drawing name by
// their ranges.

// A growing array of 32-bit values whose memory counts for the player's collector.
template <class Word> class ExternalWordArray {
    static_assert(sizeof(Word) == 4);

public:
    ExternalWordArray(Collector* collector, int capacity)
        : m_collector(collector)
    {
        Reserve(capacity);
    }
    ~ExternalWordArray() { Release(); }
    ExternalWordArray(const ExternalWordArray&) = delete;
    ExternalWordArray& operator=(const ExternalWordArray&) = delete;

    int Count() const { return m_count; }
    int Capacity() const { return m_capacity; }
    Word* Data() { return m_data; }
    Word& operator[](int i) { return m_data[i]; }
    const Word& operator[](int i) const { return m_data[i]; }

    void Reserve(int64_t n)
    {
        n = n < 4 ? 4 : n;
        if (m_capacity >= n)
            return;
        const int64_t capacity = n + n / 4;
        auto* data = static_cast<Word*>(FixedNewArray(size_t(capacity), sizeof(Word)));
        if (m_count)
            std::memcpy(data, m_data, size_t(m_count) * sizeof(Word));
        const int count = m_count;
        Release();
        m_data = data;
        m_count = count;
        m_capacity = int(capacity);
        m_collector->SignalExternalAlloc(size_t(capacity) * sizeof(Word));
    }
    void Resize(int n)
    {
        Reserve(n);
        m_count = n;
    }
    // The first of n new words.
    Word* Extend(int n)
    {
        const int old = m_count;
        Reserve(int64_t(old) + n);
        m_count += n;
        return m_data + old;
    }
    void CopyFrom(const ExternalWordArray& other)
    {
        Resize(other.m_count);
        if (m_count)
            std::memcpy(m_data, other.m_data, size_t(m_count) * sizeof(Word));
    }
    void Clear() { m_count = 0; }
    void Release()
    {
        if (m_data)
            m_collector->SignalExternalFree(size_t(m_capacity) * sizeof(Word));
        FixedFree(m_data);
        m_data = nullptr;
        m_count = m_capacity = 0;
    }

private:
    Word* m_data = nullptr;
    int m_count = 0;
    int m_capacity = 0;
    Collector* m_collector;
};

class TriangleData : public FixedObject {
public:
    explicit TriangleData(Collector* collector)
        : indices(collector, 128)
        , vertices(collector, 128)
        , uvt(collector, 128)
    {
    }

    void Clear()
    {
        indices.Clear();
        vertices.Clear();
        uvt.Clear();
    }
    void CopyFrom(const TriangleData& other)
    {
        indices.CopyFrom(other.indices);
        vertices.CopyFrom(other.vertices);
        uvt.CopyFrom(other.uvt);
    }

    ExternalWordArray<int32_t> indices; // path commands or triangle indices
    ExternalWordArray<float> vertices;  // pairs, in twips
    ExternalWordArray<float> uvt;       // two or three a vertex
};

// Commands of drawPath.
enum PathCommand : int32_t {
    kPathNothing = 0,
    kPathMoveTo = 1,
    kPathLineTo = 2,
    kPathCurveTo = 3,
    kPathWideMoveTo = 4, // with a pair in front that is passed over
    kPathWideLineTo = 5,
    kPathCubicCurveTo = 6, // from SWF 13 on
};

// How many pairs of coordinates a command takes; -1 for what is none.
int PathCommandPairs(int32_t command);
