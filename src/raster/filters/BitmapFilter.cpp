#include "raster/filters/BitmapFilter.h"

#include <iterator>

void FilterList::Append(BitmapFilter* filter)
{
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

double BlurPassFactor(int passes)
{
    static constexpr float kFactors[] = { 0, 1, 2.1f, 2.7f, 3.1f, 3.5f, 3.8f, 4, 4.2f, 4.4f, 4.6f };
    if (passes < 0)
        return 0;
    return passes < int(std::size(kFactors)) ? double(kFactors[passes]) : passes / 2;
}

double ScaleBlur(double blur, double scale)
{
    return (blur - 1) * scale + 1;
}
