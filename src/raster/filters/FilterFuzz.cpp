#include "memory/PageHeap.h"
#include "raster/filters/BitmapFilter.h"
#include "swf/SParser.h"
#include "tools/testkit/Fuzz.h"
#include "tools/testkit/MemorySurface.h"

// Reads the filters of a placement and runs those over a small picture that don't make a large
// one of it.
FUZZ_TARGET(FilterList)
{
    constexpr int kSize = 12;
    constexpr int kLargest = 300;
    if (!PageHeap::Get())
        PageHeap::Create();
    SParser reader;
    reader.Attach(data, 0, int(size));
    FilterList list, copy;
    list.Read(reader);
    copy.CopyFrom(list);
    const IntRect all = { 0, kSize, 0, kSize };
    for (const BitmapFilter* filter = copy.first; filter; filter = filter->next) {
        MemorySurface source(kSize, kSize);
        for (int i = 0; i < kSize * kSize; i++)
            source.Set(i % kSize, i / kSize, 0x01010101u * uint32_t(i));
        const IntRect area = filter->GetFilterRect(all, all, 1, {});
        if (area.Width() <= 0 || area.Height() <= 0 || area.Width() > kLargest || area.Height() > kLargest)
            continue;
        MemorySurface result(area.Width(), area.Height());
        filter->Apply(source, all, result, area, all, {});
        filter->Apply(source, all, source, area, all, {});
    }
}
