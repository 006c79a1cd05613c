#pragma once

#include "display/DisplaySurface.h"
#include "memory/TracedPointer.h"

class SObject;

// How a clip is seen, beside what its placement says. Collected, since the scripts that run while another clip takes
// its place may not return.
class ClipLook : public CollectedObject {
public:
    static ClipLook* Of(const SObject& clip);
    void GiveTo(SObject& clip) const;

private:
    TracedPointer<SObject> m_partner; // its mask, or what it masks
    bool m_isMask = false;
    bool m_isVisible = true;
    CacheParams m_cache;
    FilterList m_filters;
    uint16_t m_setByScript = 0;
    uint16_t m_placeId = 0;
    int m_placeDepth = 0;
};
