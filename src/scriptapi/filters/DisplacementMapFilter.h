#pragma once

#include "raster/filters/DisplacementMapFilter.h"
#include "scriptapi/filters/BitmapFilter.h"

class BitmapDataObject;
class PointObject;

class DisplacementFilterObject final : public BitmapFilterObject {
public:
    using BitmapFilterObject::BitmapFilterObject;
    const BitmapFilter& record() const override { return m_record; }
    void assign(const BitmapFilter& filter) override;

    BitmapDataObject* get_mapBitmap(); // a new one over the same pixels
    void set_mapBitmap(BitmapDataObject* map);
    VMObject* get_mapPoint();
    void set_mapPoint(PointObject* point);
    uint32_t get_componentX() { return uint32_t(m_record.componentX); }
    void set_componentX(uint32_t channel) { setComponent(m_record.componentX, channel); }
    uint32_t get_componentY() { return uint32_t(m_record.componentY); }
    void set_componentY(uint32_t channel) { setComponent(m_record.componentY, channel); }
    double get_scaleX() { return m_record.scaleX; }
    void set_scaleX(double scale) { m_record.scaleX = float(ClampTo(scale, -65535, 65535)); }
    double get_scaleY() { return m_record.scaleY; }
    void set_scaleY(double scale) { m_record.scaleY = float(ClampTo(scale, -65535, 65535)); }
    String* get_mode();
    void set_mode(String* mode);
    uint32_t get_color() { return m_record.color & 0xffffff; }
    void set_color(uint32_t value) { m_record.color = WithColor(m_record.color, value); }
    double get_alpha() { return AlphaOf(m_record.color); }
    void set_alpha(double value) { m_record.color = WithAlpha(m_record.color, value); }

private:
    void setComponent(int& component, uint32_t channel);

    DisplacementMapFilter m_record;
};
