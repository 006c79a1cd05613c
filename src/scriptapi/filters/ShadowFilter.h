#pragma once

#include "raster/filters/GradientFilter.h"
#include "scriptapi/filters/BitmapFilter.h"

class ArrayObject;

// What shadows, glows and bevels have in common: one record, of which each class shows a
// part under names of its own.
class ShadowFilterObject : public BitmapFilterObject {
public:
    using BitmapFilterObject::BitmapFilterObject;
    const BitmapFilter& record() const override { return const_cast<ShadowFilterObject*>(this)->shadow(); }

    double get_distance() { return shadow().distance; }
    void set_distance(double value) { shadow().distance = value; }
    double get_angle();
    void set_angle(double degrees);
    uint32_t get_color() { return shadow().color & 0xffffff; }
    void set_color(uint32_t value) { shadow().color = WithColor(shadow().color, value); }
    double get_alpha() { return AlphaOf(shadow().color); }
    void set_alpha(double value) { shadow().color = WithAlpha(shadow().color, value); }
    uint32_t get_highlightColor() { return get_color(); }
    void set_highlightColor(uint32_t value) { set_color(value); }
    double get_highlightAlpha() { return get_alpha(); }
    void set_highlightAlpha(double value) { set_alpha(value); }
    uint32_t get_shadowColor() { return shadow().secondColor & 0xffffff; }
    void set_shadowColor(uint32_t value) { shadow().secondColor = WithColor(shadow().secondColor, value); }
    double get_shadowAlpha() { return AlphaOf(shadow().secondColor); }
    void set_shadowAlpha(double value) { shadow().secondColor = WithAlpha(shadow().secondColor, value); }
    double get_blurX() { return shadow().blurX; }
    void set_blurX(double value) { shadow().blurX = ClampTo(value, 0, 255); }
    double get_blurY() { return shadow().blurY; }
    void set_blurY(double value) { shadow().blurY = ClampTo(value, 0, 255); }
    int32_t get_quality() { return shadow().quality; }
    void set_quality(int32_t value) { shadow().quality = int(ClampTo(value, 0, 15)); }
    double get_strength() { return shadow().strength / 256.0; }
    void set_strength(double value);
    bool get_inner() { return shadow().inner; }
    void set_inner(bool on) { shadow().inner = on; }
    bool get_knockout() { return shadow().knockout; }
    void set_knockout(bool on) { shadow().knockout = on; }
    bool get_hideObject() { return !shadow().compositeSource; }
    void set_hideObject(bool on) { shadow().compositeSource = !on; }
    String* get_type();
    void set_type(String* type);

protected:
    virtual DropShadowFilter& shadow() = 0;
};

template <class Record, auto... arguments> class ShadowFilterOf : public ShadowFilterObject {
public:
    using ShadowFilterObject::ShadowFilterObject;
    void assign(const BitmapFilter& filter) override { m_record = static_cast<const Record&>(filter); }

protected:
    DropShadowFilter& shadow() override { return m_record; }

    Record m_record { arguments... };
};

void SetGradientColors(MovieToplevel* toplevel, GradientFilter& filter, ArrayObject* colors);
void SetGradientAlphas(MovieToplevel* toplevel, GradientFilter& filter, ArrayObject* alphas);
void SetGradientRatios(MovieToplevel* toplevel, GradientFilter& filter, ArrayObject* ratios);

// A gradient's colours, alphas and ratios are set one after the other.
template <bool isBevel> class GradientFilterObject : public ShadowFilterOf<GradientFilter, isBevel> {
public:
    using ShadowFilterOf<GradientFilter, isBevel>::ShadowFilterOf;

    VMObject* get_colors() { return listOf(&GradientColor); }
    void set_colors(ArrayObject* colors) { SetGradientColors(this->toplevel(), this->m_record, colors); }
    VMObject* get_alphas() { return listOf(&GradientAlpha); }
    void set_alphas(ArrayObject* alphas) { SetGradientAlphas(this->toplevel(), this->m_record, alphas); }
    VMObject* get_ratios() { return listOf(&GradientRatio); }
    void set_ratios(ArrayObject* ratios) { SetGradientRatios(this->toplevel(), this->m_record, ratios); }

private:
    static double GradientColor(const GradientRecord& record, int i) { return record.colors[i] & 0xffffff; }
    static double GradientAlpha(const GradientRecord& record, int i) { return AlphaOf(record.colors[i]); }
    static double GradientRatio(const GradientRecord& record, int i) { return record.ratios[i]; }
    VMObject* listOf(double (*value)(const GradientRecord& record, int i))
    {
        Atom values[GradientRecord::kMaxStops];
        const GradientRecord& record = this->m_record.record;
        for (int i = 0; i < record.count; i++)
            values[i] = this->core()->doubleToAtom(value(record, i));
        return this->toplevel()->newArray(values, record.count);
    }
};
