#include "memory/PageHeap.h"
#include "raster/BitmapImage.h"
#include "raster/RRasterizer.h"
#include "tools/testkit/Fuzz.h"
#include "tools/testkit/MemorySurface.h"

#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

// Scenes of anything at all: every coordinate, matrix and colour comes from the data.

namespace {

class Bytes {
public:
    Bytes(const uint8_t* data, size_t size)
        : m_data(data)
        , m_left(size)
    {
    }

    template <class T> T Take()
    {
        T value {};
        const size_t size = std::min(sizeof(T), m_left);
        if (size)
            memcpy(&value, m_data, size);
        m_data += size;
        m_left -= size;
        return value;
    }
    // Small numbers, and now and then any number.
    int32_t Coordinate()
    {
        const int8_t small = Take<int8_t>();
        return small == -128 ? Take<int32_t>() : small;
    }
    bool IsEmpty() const { return m_left == 0; }

private:
    const uint8_t* m_data;
    size_t m_left;
};

struct Object {
    explicit Object(RRasterizer* owner)
        : fill(owner)
    {
    }
    RFillStyle fill;
    RFillStyle* clip = nullptr;
    LayerList layers;
    std::vector<REdge> edges;
};

void FillFrom(Bytes& bytes, RFillStyle& fill, BitmapImage& image)
{
    const FillMatrix matrix = { bytes.Take<int32_t>(), bytes.Take<int32_t>(), bytes.Take<int32_t>(),
        bytes.Take<int32_t>(), bytes.Take<int64_t>(), bytes.Take<int64_t>() };
    ColorTransformData transform;
    transform.aMul = bytes.Take<int16_t>();
    transform.rAdd = bytes.Take<int16_t>();
    transform.UpdateFlags();
    const uint8_t flags = bytes.Take<uint8_t>();
    switch (flags & 3) {
    case 0:
        fill.SetSolidColor(&transform, bytes.Take<uint8_t>(), 0, 255, bytes.Take<uint8_t>());
        break;
    case 1:
        fill.SetBitmapFill(transform, &image, matrix, flags & 4, flags & 8);
        break;
    case 2: {
        GradientRecord record;
        record.count = bytes.Take<uint8_t>() % 17;
        for (int i = 0; i < 4; i++) {
            record.ratios[i] = bytes.Take<uint8_t>();
            record.colors[i] = bytes.Take<uint32_t>();
        }
        fill.SetGradientFill(transform, flags & 4, flags >> 4, bytes.Take<int16_t>(), matrix, record);
        break;
    }
    case 3:
        fill.SetKind(flags & 4 ? kFillClip : kFillClear);
        break;
    }
}

} // namespace

FUZZ_TARGET(RRasterizer)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    constexpr uint32_t kUntouched = 0x12345678;
    constexpr int kSize = 20;
    Bytes bytes(data, size);
    const uint8_t flags = bytes.Take<uint8_t>();
    const IntRect clip = { bytes.Coordinate(), bytes.Coordinate(), bytes.Coordinate(), bytes.Coordinate() };
    IntRect inside;
    inside.Intersect({ 0, kSize, 0, kSize }, clip);

    RasterPlayer player;
    MemorySurface surface(kSize, kSize, flags & 8 ? kSurfaceArgb32 : kSurfaceRgb32, flags & 16);
    surface.Fill(kUntouched);
    RRasterizer rasterizer(&player);
    rasterizer.Attach(&surface, &clip, 1 << (flags & 7) % 5);
    rasterizer.SetQualityFlags(bytes.Take<uint8_t>());
    rasterizer.SetTargetIsLayer(flags & 32);
    rasterizer.SetLinearLight(flags & 64);
    rasterizer.ResetPaint();
    rasterizer.SetKeepTarget(flags & 128);

    BitmapImage image;
    image.Init(kBitmap32, 1 + (flags & 3), 3);
    std::vector<std::unique_ptr<Object>> objects;
    while (!bytes.IsEmpty() && objects.size() < 20) {
        objects.push_back(std::make_unique<Object>(&rasterizer));
        Object& object = *objects.back();
        const uint8_t bits = bytes.Take<uint8_t>();
        FillFrom(bytes, object.fill, image);
        if (bits & 1)
            object.clip = &objects[bytes.Take<uint8_t>() % objects.size()]->fill;
        for (int i = bits >> 1 & 3; i > 0; i--)
            object.layers.Push(bytes.Take<uint8_t>() % kBlendShader);
        object.edges.resize(1 + (bits >> 3 & 7));
        for (REdge& edge : object.edges) {
            for (int32_t* place : { &edge.x0, &edge.y0, &edge.cx, &edge.cy, &edge.x1, &edge.y1 })
                *place = bytes.Coordinate();
            const uint8_t kind = bytes.Take<uint8_t>();
            edge.straight = kind & 1;
            edge.kind = REdgeKind((kind >> 1) % 3);
            edge.direction = kind & 64 ? 1 : -1;
            edge.fillA = &object.fill;
            edge.fillB = kind & 128 ? &objects[0]->fill : nullptr;
            if (&edge != &object.edges[0])
                (&edge)[-1].next = &edge;
        }
        rasterizer.AddObject(object.edges.data(), &object.fill, object.clip, &object.layers);
        if (bits & 64)
            rasterizer.BeginPaint();
    }
    rasterizer.PaintBits();

    for (int y = 0; y < kSize; y++) {
        for (int x = 0; x < kSize; x++) {
            const bool mayChange
                = !inside.IsEmpty() && x >= inside.xmin && x < inside.xmax && y >= inside.ymin && y < inside.ymax;
            if (!mayChange && surface.At(x, y) != kUntouched)
                abort();
        }
    }
}
