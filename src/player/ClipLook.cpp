#include "player/ClipLook.h"

#include "display/SObject.h"

ClipLook* ClipLook::Of(const SObject& clip)
{
    auto* const look = new (Collector::Of(&clip), kGCZeroFill | kGCPointers | kGCFinalize) ClipLook;
    look->m_partner = clip.props->maskLink;
    look->m_isMask = clip.flags & SObject::kIsMask;
    look->m_isVisible = clip.flags & SObject::kVisible;
    if (const DisplaySurface* const surface = clip.PeekDisplaySurface()) {
        look->m_cache = surface->current;
        look->m_filters.CopyFrom(surface->filters);
    }
    look->m_setByScript = clip.setByScript;
    look->m_placeId = clip.placeId;
    look->m_placeDepth = clip.placeDepth;
    return look;
}

void ClipLook::GiveTo(SObject& clip) const
{
    clip.placeId = m_placeId;
    clip.SetPlaceDepth(m_placeDepth);
    clip.setByScript = m_setByScript;
    if (m_partner && m_partner->parent)
        m_isMask ? m_partner->SetMask(&clip) : clip.SetMask(m_partner);
    if (!m_isVisible)
        clip.flags &= ~uint32_t(SObject::kVisible);
    constexpr uint32_t kKept = CacheParams::kCacheAsBitmap | CacheParams::kOpaqueBackground | CacheParams::kScrollRect;
    if (m_filters.first || (m_cache.flags & kKept)) {
        DisplaySurface& surface = clip.EnsureCacheSurface();
        surface.current = m_cache;
        surface.current.flags &= kKept;
        surface.ResetFilters().CopyFrom(m_filters);
        surface.FiltersHaveChanged();
        surface.MarkForFullUpdate();
    }
    clip.SetDirty(SObject::kChanged);
}
