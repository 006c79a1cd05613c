#include "vp6enc/Vp6Prices.h"
#include "vp6enc/Vp6FrameWriter.h"

void Vp6Prices::Build(const Vp6Models& models)
{
    const auto price = [&](Vp6MbMode previous, Vp6MbMode mode) {
        Vp6CostCounter counter;
        Vp6WriteMbMode(counter, models.modes[0], previous, mode);
        return uint32_t(counter.cost) / 4;
    };
    for (int i = 0; i < kVp6ModeCount; i++) {
        const Vp6MbMode mode = Vp6MbMode(i);
        sameMode[i] = price(mode, mode);
        otherMode[i] = price(mode == kInterNoMv ? kIntra : kInterNoMv, mode);
    }
    for (int component = 0; component < 2; component++) {
        for (int difference = -255; difference <= 255; difference++) {
            Vp6CostCounter counter;
            Vp6WriteVectorComponent(counter, models.vectors[component], difference);
            differences[component][difference + 255] = uint16_t(counter.cost / 4);
        }
    }
}
