#pragma once

#include "textengine/cff/CffFont.h"

#include <algorithm>
#include <iterator>

// Where the heights of a glyph come to lie so that its horizontal stems and the lines of
// the font fall on whole pixels. Heights are font units, places pixels; both upwards.

struct tle_stem {
    double low = 0;
    double high = 0;
    bool isPlaced = false; // by an earlier map of the glyph
    double lowPlace = 0;
    double highPlace = 0;
};

constexpr int kMostStems = 96;

struct tle_stem_list {
    tle_stem stems[kMostStems];
    int count = 0;
};

struct tle_hint_mask {
    uint8_t bytes[kMostStems / 8] = {};
    bool isValid = false;
    bool isNew = true;

    bool Has(int stem) const { return bytes[stem / 8] >> (7 - stem % 8) & 1; }
    void Clear(int stem) { bytes[stem / 8] &= uint8_t(~(0x80 >> stem % 8)); }
    void SetAll() { std::fill(std::begin(bytes), std::end(bytes), uint8_t(0xff)); }
};

struct tle_hint_edge {
    enum Kind : uint8_t { kNone, kGhostBottom, kGhostTop, kPairBottom, kPairTop };

    Kind kind = kNone;
    bool isLocked = false;
    int stem = -1;
    double height = 0;
    double place = 0;
    double scale = 0; // above it

    bool IsBottom() const { return kind == kGhostBottom || kind == kPairBottom; }
    bool IsTop() const { return kind == kGhostTop || kind == kPairTop; }
    bool IsPair() const { return kind == kPairBottom || kind == kPairTop; }
};

// The lines that many letters of a font reach, and how far beyond them round ones go.
class tle_blue_zones {
public:
    struct Ideographs { // the box of a font for them, font units
        double bottom;
        double top;
    };

    // darkening: how much the glyphs' heights will grow.
    void Build(const tle_cff_private& font, double scale, double darkening, bool darkens, const Ideographs* box);
    bool Capture(tle_hint_edge& bottom, tle_hint_edge& top) const;

    bool hasBoxEdges = false; // fonts of ideographs have these two instead
    tle_hint_edge boxBottom;
    tle_hint_edge boxTop;

private:
    struct Zone {
        double bottom;
        double top;
        double flat;      // the edge of straight letters
        double flatPlace; // whole pixels
        bool isBottom;
    };

    void AddZones(const tle_delta_array& values, bool firstIsBottom, bool allBottom, double darkening);
    void AlignWithFamily(const tle_cff_private& font, double darkening);

    Zone m_zones[12];
    int m_count = 0;
    double m_scale = 0;
    double m_fuzz = 0;
    double m_shift = 0;
    bool m_suppressesOvershoot = false;
};

class tle_hint_map {
public:
    void Init(const tle_blue_zones* zones, double scale, bool isHinted)
    {
        m_zones = zones;
        m_scale = scale;
        m_isHinted = isHinted;
        m_count = 0;
        isValid = false;
    }
    // initial: the glyph's first map, which only has what is sure; null when this is it.
    void Build(tle_stem_list& stems, int verticalStems, tle_hint_mask& mask, double darkening, tle_hint_map* initial);
    double Map(double height) const;

    bool isValid = false;

private:
    static constexpr int kMostEdges = 192;

    void Insert(const tle_hint_edge& bottom, const tle_hint_edge& top, const tle_hint_map* initial);
    void Adjust();
    void UpdateScales();
    void StoreStems(tle_stem_list& stems) const;

    const tle_blue_zones* m_zones = nullptr;
    double m_scale = 0;
    bool m_isHinted = false;
    int m_count = 0;
    tle_hint_edge m_edges[kMostEdges]; // by height
};
