#pragma once

#include "codecs/BorderedPlane.h"
#include "vp6enc/Vp6SourceImage.h"

// Makes pictures smaller for low rates, and large again for showing them.

// A size times ratio, divided by scale.
struct Vp6Scaling {
    int hScale = 1;
    int hRatio = 1;
    int vScale = 1;
    int vRatio = 1;

    bool ChangesSize() const { return hScale != hRatio || vScale != vRatio; }
    bool IsSound() const; // smaller ones only, down to a sixteenth
    int WidthOf(int width) const { return (hRatio * width + hScale - 1) / hScale; } // rounded up
    int HeightOf(int height) const { return (vRatio * height + vScale - 1) / vScale; }

    friend bool operator==(const Vp6Scaling&, const Vp6Scaling&) = default;
};

// What the encoder resorts to as its rate gets low.
constexpr int kVp6ScalingLevels = 6;
extern const Vp6Scaling kVp6Scalings[kVp6ScalingLevels];

// Fills the target's visible samples, whatever the sizes. Scaling by 4/5, 3/5, 2/3 or 1/2 in either
// direction has weights of its own.
class Vp6Scaler {
public:
    ~Vp6Scaler();
    Vp6Scaler() = default;
    Vp6Scaler(const Vp6Scaler&) = delete;
    Vp6Scaler& operator=(const Vp6Scaler&) = delete;

    // From a source of width x height, whose rows are stride apart, to width x height samples at the
    // target. The ratio is that of the whole picture. False without memory.
    struct Area {
        const uint8_t* samples;
        ptrdiff_t stride;
        int width;
        int height;
    };
    bool Scale(const Area& source, uint8_t* target, ptrdiff_t targetPitch, int width, int height, int ratioX,
        int scaleX, int ratioY, int scaleY);

private:
    struct Tap { // one output's two neighbouring inputs, and the second one's part of 65536
        int32_t index;
        int32_t weight;
    };
    static void MakeTaps(Tap* taps, int count, int inputs, int ratio, int scale);
    bool Reserve(int width, int height);
    const uint8_t* ScaledRow(const Area& source, int row, int width);

    Tap* m_taps = nullptr; // of a row, then of a column
    static constexpr int kRows = 3;

    uint8_t* m_rows = nullptr; // the last ones that were scaled
    int m_rowNumbers[kRows];
    int m_reserved = 0;
};
