#pragma once

#include "swf/Geometry.h"

// What something covers on a device, until it changes. When it only moves, it isn't measured anew.
class MovedMeasure {
public:
    // step: of which moves must be a multiple, a power of two. What keeps to pixels looks different in between.
    template <class Measure> IntRect Get(const Matrix2D& toDevice, int step, Measure measure)
    {
        IntPoint moved = { WrapSub(toDevice.tx, m_matrix.tx), WrapSub(toDevice.ty, m_matrix.ty) };
        if (!m_isKnown || !m_matrix.HasSameTerms(toDevice) || ((moved.x | moved.y) & (step - 1))) {
            m_rect = measure();
            m_matrix = toDevice;
            m_isKnown = true;
            moved = {};
        }
        IntRect rect = m_rect;
        rect.Offset(moved.x, moved.y);
        return rect;
    }
    void Forget() { m_isKnown = false; }

private:
    IntRect m_rect;
    Matrix2D m_matrix;
    bool m_isKnown = false;
};
