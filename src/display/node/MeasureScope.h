#pragma once

#include "display/MovedMeasure.h"
#include "memory/Locks.h"
#include "swf/Geometry.h"

#include <cstdint>
#include <utility>

// Lives during a walk through nodes. While they are updated and painted no script runs,
// and no node comes or goes.
//
// Some nodes need to know how large all below them is, and so may those below them. A walk
// changes nothing of that, so what was measured once serves every level.
class MeasureScope final : AbortableLock { // a walk may end in an abort
public:
    // Whether it sees the nodes as scripts have left them, or as they were drawn last.
    enum Frame { kNextFrame, kLastFrame };

    explicit MeasureScope(Frame frame = kNextFrame)
        : m_frame(frame)
    {
        Lock();
    }
    ~MeasureScope() override { Unlock(); }

    // Kept with each measurement; 0 outside of all walks.
    static uint32_t Current() { return s_current; }
    static bool IsWalking() { return s_current != 0; }
    static bool IsForNextFrame() { return s_current && s_frame == kNextFrame; }

private:
    void Enter() override
    {
        m_outer = std::exchange(s_current, ++s_last);
        m_outerFrame = std::exchange(s_frame, m_frame);
    }
    void Leave() override
    {
        s_current = m_outer;
        s_frame = m_outerFrame;
    }

    static inline thread_local uint32_t s_last = 0;
    static inline thread_local uint32_t s_current = 0;
    static inline thread_local Frame s_frame = kNextFrame;

    const Frame m_frame;
    uint32_t m_outer = 0;
    Frame m_outerFrame = kNextFrame;
};

// What a node knows of those above it, found once in each walk.
template <class T> class FoundInWalk {
public:
    bool IsKnown() const { return m_scope && m_scope == MeasureScope::Current(); }
    const T& Get() const { return m_value; }
    const T& Keep(const T& value)
    {
        m_scope = MeasureScope::Current();
        return m_value = value;
    }

private:
    T m_value {};
    uint32_t m_scope = 0;
};

// What a subtree covers on a device. The pictures around it move it, but leave it as it is.
class PlacedMeasure {
public:
    template <class Measure> IntRect Get(Matrix2D& toDevice, Measure measure)
    {
        const uint32_t scope = MeasureScope::Current();
        if (!scope || m_scope != scope || !m_matrix.HasSameTerms(toDevice)) {
            const uint32_t fixed = s_fixed;
            m_rect = measure();
            m_matrix = toDevice;
            m_scope = fixed == s_fixed ? scope : 0;
            return m_rect;
        }
        IntRect moved = m_rect;
        moved.Offset(WrapSub(toDevice.tx, m_matrix.tx), WrapSub(toDevice.ty, m_matrix.ty));
        return moved;
    }
    // For what the matrix doesn't place: the measurement is good for one level only.
    static void NoteFixed() { s_fixed++; }

private:
    static inline thread_local uint32_t s_fixed = 0;

    IntRect m_rect;
    Matrix2D m_matrix;
    uint32_t m_scope = 0;
};
