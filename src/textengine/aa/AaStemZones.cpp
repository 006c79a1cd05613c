#include "textengine/aa/AaStemZones.h"

#include <algorithm>

namespace {

bool Overlap(const AaStemZone& a, const AaStemZone& b)
{
    constexpr float kTouching = 0.2f;
    return !(a.from > b.to - kTouching) && !(b.from > a.to - kTouching);
}

void FindNeighbours(AaStemZone* zones, int index)
{
    constexpr int kNear = 3; // pixels

    AaStemZone& zone = zones[index];
    for (int i = index - 1; i >= 0 && zone.neighbourCount < int(std::size(zone.neighbours)); i--) {
        AaStemZone& earlier = zones[i];
        if (earlier.chosen < zone.chosen - kNear)
            break;
        AaStemZone** const end = zone.neighbours + zone.neighbourCount;
        const bool isHidden = std::any_of(zone.neighbours, end, [&](auto* known) { return Overlap(*known, earlier); });
        if (Overlap(earlier, zone) && !isHidden)
            zone.neighbours[zone.neighbourCount++] = &earlier;
    }
}

// Each zone steps back once, so this ends.
void StepBack(AaStemZone& zone)
{
    if (!zone.mayPropagate)
        return;
    zone.chosen = zone.alternative;
    zone.mayLower = zone.mayPropagate = false;
    for (int i = 0; i < zone.neighbourCount; i++)
        StepBack(*zone.neighbours[i]);
}

void Separate(AaStemZone& zone)
{
    zone.mayPropagate = true;
    if (zone.neighbourCount == 0) {
        zone.mayLower = zone.alternative < zone.chosen;
        return;
    }
    for (int i = 0; i < zone.neighbourCount; i++) {
        AaStemZone& before = *zone.neighbours[i];
        if (before.chosen != zone.chosen - 1)
            continue;
        if (before.mayLower) {
            before.chosen = before.alternative;
            before.mayLower = before.mayPropagate = false;
        } else if (before.mayPropagate) {
            StepBack(before);
        } else if (zone.chosen == zone.alternative) {
            zone.chosen++;
        }
    }
    const AaStemZone* highest = zone.neighbours[0];
    for (int i = 0; i < zone.neighbourCount; i++) {
        const AaStemZone& before = *zone.neighbours[i];
        if (before.chosen > highest->chosen)
            highest = &before;
        if (!before.mayPropagate || zone.alternative - before.alternative < 2)
            zone.mayPropagate = false;
    }
    if (zone.chosen - highest->chosen == 1) {
        zone.chosen = highest->chosen;
        zone.merged = true;
        zone.mayLower = zone.mayPropagate = false;
    } else {
        zone.mayLower = zone.alternative < zone.chosen && zone.alternative - highest->chosen > 1;
    }
}

} // namespace

void AaPlaceStemZones(AaStemZone* zones, int count)
{
    std::stable_sort(zones, zones + count, [](const auto& a, const auto& b) { return a.position < b.position; });
    for (int i = 0; i < count; i++)
        FindNeighbours(zones, i);
    for (int i = 0; i < count; i++)
        Separate(zones[i]);
}
