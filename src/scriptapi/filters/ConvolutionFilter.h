#pragma once

#include "raster/filters/MatrixFilters.h"
#include "scriptapi/filters/BitmapFilter.h"

class ArrayObject;

class ConvolutionFilterObject final : public BitmapFilterObject {
public:
    using BitmapFilterObject::BitmapFilterObject;
    const BitmapFilter& record() const override { return m_record; }
    void assign(const BitmapFilter& filter) override { m_record = static_cast<const ConvolutionFilter&>(filter); }

    VMObject* get_matrix();
    void set_matrix(ArrayObject* matrix);
    double get_matrixX() { return m_record.columns; }
    void set_matrixX(double columns) { m_record.Resize(ToSize(columns), m_record.rows); }
    double get_matrixY() { return m_record.rows; }
    void set_matrixY(double rows) { m_record.Resize(m_record.columns, ToSize(rows)); }
    double get_divisor() { return m_record.divisor; }
    void set_divisor(double value) { m_record.divisor = float(value); }
    double get_bias() { return m_record.bias; }
    void set_bias(double value) { m_record.bias = float(value); }
    bool get_preserveAlpha() { return m_record.preserveAlpha; }
    void set_preserveAlpha(bool on) { m_record.preserveAlpha = on; }
    bool get_clamp() { return m_record.clamp; }
    void set_clamp(bool on) { m_record.clamp = on; }
    uint32_t get_color() { return m_record.defaultColor & 0xffffff; }
    void set_color(uint32_t value) { m_record.defaultColor = WithColor(m_record.defaultColor, value); }
    double get_alpha() { return AlphaOf(m_record.defaultColor); }
    void set_alpha(double value) { m_record.defaultColor = WithAlpha(m_record.defaultColor, value); }

private:
    static int ToSize(double value) { return int(ClampTo(TruncateToInt(value), 0, 15)); }

    ConvolutionFilter m_record;
};
