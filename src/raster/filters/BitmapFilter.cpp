#include "raster/filters/BitmapFilter.h"

#include <iterator>

const char* BitmapFilter::GetClassName() const
{
    switch (GetType()) {
#define V(number, name)                                                                                                \
    case number:                                                                                                       \
        return "zyrel.filters." #name "Filter";
        FILTER_TYPES(V)
#undef V
    }
    return "";
}

bool BitmapFilter::ApplyAt(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination, IntRect place,
    const IntRect& sourceBounds, const FilterScale& scale) const
{
    const IntRect whole = GetFilterRect(sourceBounds, sourceBounds, 1, scale);
    place.Offset(whole.xmin, whole.ymin);
    return Apply(source, sourceRect, destination, place, sourceBounds, scale);
}

// ---- Lists

void FilterList::Append(BitmapFilter* filter)
{
    if (!filter)
        return;
    (last ? last->next : first) = filter;
    last = filter;
    count++;
}

void FilterList::Clear()
{
    while (first) {
        BitmapFilter* filter = first;
        first = filter->next;
        delete filter;
    }
    last = nullptr;
    count = 0;
}

void FilterList::CopyFrom(const FilterList& other)
{
    if (&other == this)
        return;
    Clear();
    for (const BitmapFilter* filter = other.first; filter; filter = filter->next)
        Append(filter->Clone());
}

bool FilterList::Equals(const FilterList& other) const
{
    const BitmapFilter* a = first;
    const BitmapFilter* b = other.first;
    for (; a && b && a->Equals(*b); a = a->next)
        b = b->next;
    return !a && !b;
}

IntRect FilterList::GetFilterRect(const IntRect& input, const FilterScale& scale) const
{
    IntRect rect = input;
    for (const BitmapFilter* filter = first; filter; filter = filter->next)
        rect = filter->GetFilterRect(rect, rect, 1, scale);
    return rect;
}

// ---- Blurs

double BlurPassFactor(int passes)
{
    static constexpr float kFactors[] = { 0, 1, 2.1f, 2.7f, 3.1f, 3.5f, 3.8f, 4, 4.2f, 4.4f, 4.6f };
    return passes >= 0 && passes < int(std::size(kFactors)) ? double(kFactors[passes]) : passes / 2;
}

double ScaleBlur(double blur, double scale)
{
    return (blur - 1) * scale + 1;
}
