#pragma once

#include "raster/filters/MatrixFilters.h"
#include "scriptapi/filters/BitmapFilter.h"

class ArrayObject;

class ColorMatrixFilterObject final : public BitmapFilterObject {
public:
    using BitmapFilterObject::BitmapFilterObject;
    const BitmapFilter& record() const override { return m_record; }
    void assign(const BitmapFilter& filter) override { m_record = static_cast<const ColorMatrixFilter&>(filter); }

    VMObject* get_matrix();
    void set_matrix(ArrayObject* matrix);

private:
    ColorMatrixFilter m_record;
};
