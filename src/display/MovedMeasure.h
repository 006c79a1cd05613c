#pragma once

#include "swf/Geometry.h"

// What something covers on a device, until it changes. When it only moves, it isn't measured anew.
class MovedMeasure {
public:
    template <class Measure> IntRect Get(const Matrix2D& toDevice, Measure measure)
    {
        if (!m_isKnown || !m_matrix.HasSameTerms(toDevice)) {
            m_rect = measure();
            m_matrix = toDevice;
            m_isKnown = true;
        }
        IntRect moved = m_rect;
        moved.Offset(WrapSub(toDevice.tx, m_matrix.tx), WrapSub(toDevice.ty, m_matrix.ty));
        return moved;
    }
    void Forget() { m_isKnown = false; }

private:
    IntRect m_rect;
    Matrix2D m_matrix;
    bool m_isKnown = false;
};
