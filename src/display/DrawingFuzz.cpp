#include "display/DrawCommandBuffer.h"
#include "display/ShownMovie.h"
#include "raster/BitmapDataLink.h"
#include "raster/Gradient.h"
#include "tools/testkit/Fuzz.h"

#include <cstring>
#include <memory>

// Scripts that draw anything anywhere.

namespace {

class Script {
public:
    Script(const uint8_t* data, size_t size)
        : m_data(data)
        , m_left(size)
    {
    }
    bool IsOver() const { return m_left == 0; }

    int Byte()
    {
        if (m_left == 0)
            return 0;
        m_left--;
        return *m_data++;
    }
    template <class T> T Raw()
    {
        T value = {};
        const size_t size = std::min(sizeof(T), m_left);
        if (size)
            std::memcpy(&value, m_data, size);
        m_data += size;
        m_left -= size;
        return value;
    }
    // Mostly on the stage.
    int32_t Twips()
    {
        const int byte = Byte();
        return byte == 255 ? Raw<int32_t>() : byte * 10;
    }
    IntPoint Point()
    {
        const int32_t x = Twips();
        return { x, Twips() };
    }
    double Number()
    {
        const int byte = Byte();
        return byte == 255 ? Raw<double>() : byte * 0.5;
    }

private:
    const uint8_t* m_data;
    size_t m_left;
};

Matrix2D MatrixFrom(Script& script)
{
    Matrix2D matrix;
    MatrixSetScaleFloat(1, 1, matrix);
    MatrixSet(matrix, script.Number() / 16, script.Number() / 16, script.Number() / 16, script.Number() / 16,
        script.Twips(), script.Twips());
    return matrix;
}

void Draw(Script& script, DrawCommandBuffer& pen, SObject* node)
{
    const int command = script.Byte();
    const bool option = command & 0x80;
    switch (command & 0xf) {
    case 0:
        pen.BeginFill(node, script.Raw<uint32_t>(), script.Number(), option);
        break;
    case 1: {
        uint32_t colors[17];
        double alphas[17], ratios[17];
        const int count = script.Byte() % 18;
        for (int i = 0; i < 17; i++) {
            colors[i] = uint32_t(i) * 0x0f3311;
            alphas[i] = i == 0 ? script.Number() : 100;
            ratios[i] = i == 0 ? script.Number() : i * 15;
        }
        pen.BeginGradientFill(node, script.Byte() & 1, count, colors, alphas, ratios, MatrixFrom(script), false,
            script.Raw<uint16_t>(), option);
        break;
    }
    case 2: {
        PlayerBitmapData* bitmap = PlayerBitmapData::Create(node->GetPlayer(), 1 + script.Byte() % 9, 3, false, 0);
        const Matrix2D matrix = MatrixFrom(script);
        pen.BeginBitmapFill(node, new BitmapDataLink(bitmap), matrix, command & 0x10, command & 0x20, option);
        break;
    }
    case 3:
        pen.EndFill(node);
        break;
    case 4:
        pen.LineStyle(node, script.Twips(), script.Raw<uint32_t>(), script.Number(), option, script.Raw<uint16_t>(),
            script.Twips());
        break;
    case 5:
        pen.MoveTo(node, script.Point());
        break;
    case 6:
    case 7:
        pen.LineTo(node, script.Point());
        break;
    case 8:
    case 9: {
        const IntPoint control = script.Point();
        pen.CurveTo(node, control, script.Point());
        break;
    }
    case 10: {
        const IntPoint first = script.Point();
        const IntPoint second = script.Point();
        pen.CubicCurveTo(node, first, second, script.Point());
        break;
    }
    case 11: {
        int32_t commands[8];
        double data[16];
        for (int32_t& entry : commands)
            entry = script.Byte() % 9;
        for (double& entry : data)
            entry = script.Number();
        pen.DrawPath(node, commands, script.Byte() % 9, data, script.Byte() % 17, option ? 2 : 1);
        break;
    }
    case 12: {
        double corners[12], uvt[18];
        int32_t indices[9];
        for (double& entry : corners)
            entry = script.Number();
        for (double& entry : uvt)
            entry = script.Number() / 64;
        for (int32_t& entry : indices)
            entry = int8_t(script.Byte()) % 7;
        pen.DrawTriangles(node, corners, script.Byte() % 13, indices, script.Byte() % 10, uvt, script.Byte() % 19,
            script.Byte() % 3 - 1);
        break;
    }
    case 13:
        pen.Clear(node);
        break;
    case 14:
        node->matrix = MatrixFrom(script);
        break;
    case 15:
        node->SetDrawCommandBuffer(pen.Clone(node));
        break;
    }
}

} // namespace

FUZZ_TARGET(Drawing)
{
    static std::unique_ptr<ShownMovie> stage;
    if (!stage) {
        SmallMovie movie;
        movie.ShowFrame();
        stage = std::make_unique<ShownMovie>(movie);
    }
    SObject* node = stage->Root();
    Script script(data, size);
    while (!script.IsOver())
        Draw(script, *node->EnsureDrawCommandBuffer(), node);
    node->GetBoundsOnDisplay();
    node->GetBounds(Strokes::without);
    stage->Update();
    DrawTransform view;
    node->GetParentTransform(view);
    node->HitTest(view, { 200, 200 }, true, false);
    node->SetDrawCommandBuffer(nullptr);
    MatrixIdentity(node->matrix, stage->player);
    stage->Update();
}
