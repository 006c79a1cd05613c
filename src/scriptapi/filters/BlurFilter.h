#pragma once

#include "raster/filters/BlurFilter.h"
#include "scriptapi/filters/BitmapFilter.h"

class BlurFilterObject final : public BitmapFilterObject {
public:
    using BitmapFilterObject::BitmapFilterObject;
    const BitmapFilter& record() const override { return m_record; }
    void assign(const BitmapFilter& filter) override { m_record = static_cast<const BlurFilter&>(filter); }

    double get_blurX() { return m_record.blurX; }
    void set_blurX(double value) { m_record.blurX = ClampTo(value, 0, 255); }
    double get_blurY() { return m_record.blurY; }
    void set_blurY(double value) { m_record.blurY = ClampTo(value, 0, 255); }
    int32_t get_quality() { return m_record.quality; }
    void set_quality(int32_t value) { m_record.quality = int(ClampTo(value, 0, 15)); }

private:
    BlurFilter m_record;
};
