// Strokes of a centre line: its exactly horizontal and vertical lines.

#include "textengine/aa/AaStemFitting.h"
#include "textengine/aa/AaStemZones.h"

#include <algorithm>

namespace {

// Coordinates of an element by axis: 0 is x, 1 is y.
float& At(AaElement& element, int axis)
{
    return axis == 0 ? element.x : element.y;
}
float& ControlAt(AaElement& element, int axis)
{
    return axis == 0 ? element.cx : element.cy;
}

int FindZones(AaElement* elements, int count, int across, AaStemZone* zones)
{
    const int along = 1 - across;
    int found = 0;
    for (int i = 1; i < count; i++) {
        AaElement& from = elements[i - 1];
        AaElement& to = elements[i];
        if (to.verb != kAaLine || At(from, across) != At(to, across))
            continue;
        AaStemZone& zone = zones[found++];
        const float position = std::clamp(At(to, across), -1e6f, 1e6f);
        zone.position = position;
        zone.from = std::min(At(from, along), At(to, along));
        zone.to = std::max(At(from, along), At(to, along));
        const int pixel = AaToInt(position + 0.5f);
        zone.Choose(pixel, position < float(pixel));
    }
    AaPlaceStemZones(zones, found);
    return found;
}

struct Anchor {
    float position;
    float chosen;
};

// Keeps its place between the nearest zones, or the ends of the box.
float Interpolated(const AaStemZone* zones, int count, float boxMin, float boxMax, float position)
{
    Anchor lower = { boxMin, boxMin };
    Anchor upper = { boxMax, boxMax };
    for (int i = 0; i < count && zones[i].position <= position; i++) {
        if (!zones[i].merged)
            lower = { zones[i].position, float(zones[i].chosen) };
    }
    for (int i = count - 1; i >= 0 && zones[i].position >= position; i--) {
        if (!zones[i].merged)
            upper = { zones[i].position, float(zones[i].chosen) };
    }
    const float length = upper.position - lower.position;
    return length == 0 ? lower.chosen
                       : lower.chosen + (position - lower.position) / length * (upper.chosen - lower.chosen);
}

const AaStemZone* ZoneOf(const AaStemZone* zones, int count, float position, float along)
{
    constexpr float kNear = 0.2f;
    const AaStemZone* const end = zones + count;
    const AaStemZone* const found = std::find_if(zones, end, [&](const AaStemZone& zone) {
        return along >= zone.from && along <= zone.to && std::fabs(zone.position - position) <= kNear;
    });
    return found != end ? found : nullptr;
}

} // namespace

bool AaFitStrokedOutline(const AaContext*, AaElement* elements, int count, float& strokeWidth, float boxMinX,
    float boxMinY, float boxMaxX, float boxMaxY)
{
    constexpr int kMostElements = 4096;
    constexpr float kRoundsUp = 0.5078125f;

    if (!elements || count <= 0)
        return false;
    const AaWork<AaStemZone> rows(size_t(std::min(count, kMostElements)));
    const AaWork<AaStemZone> columns(size_t(std::min(count, kMostElements)));
    if (!rows || !columns)
        return false;
    const int known = count <= kMostElements ? count : 0;
    const int rowCount = FindZones(elements, known, 1, rows.Data());
    const int columnCount = FindZones(elements, known, 0, columns.Data());

    const float width = std::clamp(strokeWidth, 0.0f, 1e6f);
    const int whole = AaToInt(width);
    const int rounded = std::max(whole + (width - float(whole) >= kRoundsUp), 1);
    const float shift = rounded % 2 == 0 ? 0.5f : 0; // its middle lies between two pixels
    strokeWidth = float(rounded);

    for (int i = 0; i < count; i++) {
        AaElement& element = elements[i];
        const AaStemZone* const row = ZoneOf(rows.Data(), rowCount, element.y, element.x);
        const AaStemZone* const column = ZoneOf(columns.Data(), columnCount, element.x, element.y);
        element.y
            = shift + (row ? float(row->chosen) : Interpolated(rows.Data(), rowCount, boxMinY, boxMaxY, element.y));
        element.x = shift
            + (column ? float(column->chosen) : Interpolated(columns.Data(), columnCount, boxMinX, boxMaxX, element.x));
        if (element.verb != kAaCurve)
            continue;
        ControlAt(element, 1) = shift + Interpolated(rows.Data(), rowCount, boxMinY, boxMaxY, element.cy);
        ControlAt(element, 0) = shift + Interpolated(columns.Data(), columnCount, boxMinX, boxMaxX, element.cx);
    }
    return true;
}
