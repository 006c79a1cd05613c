#include "raster/fills/ShaderSpans.h"

#include "raster/ShaderProgram.h"
#include "tools/testkit/HeapTest.h"

namespace {

// Writes its position, or mixes its two textures, and notes how it was run.
class TestShader : public ShaderProgram {
public:
    void Run(int width, int, int lanes) override
    {
        runs.push_back({ width, lanes });
        uint32_t* out = reinterpret_cast<uint32_t*>(m_images[0].pixels);
        for (int i = 0; i < width; i++) {
            if (m_inputs[1].flags & ShaderInputState::kDirectFetch)
                out[i] = reinterpret_cast<uint32_t*>(m_images[1].pixels)[i]
                    + reinterpret_cast<uint32_t*>(m_images[2].pixels)[i];
            else
                out[i] = uint32_t((m_inputs[0].x[0] + float(i) * m_inputs[0].xStep) * 2);
        }
    }
    void AddRunner(int index, ShaderProgram* runner) { m_runners[index] = runner; }
    std::vector<std::pair<int, int>> runs;
};

} // namespace

TEST(ShaderSpans, RunInGroupsOfFour)
{
    PageHeap::Create();
    TestShader shader;
    ShaderFillData data;
    data.runner = &shader;
    data.matrix = { 0x20000, 0, 0, 0x20000, 0, 0 };
    data.offsetX = 0x8000; // to the middle of a pixel that covers two units
    uint32_t colors[6];
    GetShaderColors(data, 0, 10, 0, 6, colors);
    EXPECT_THAT(colors, testing::ElementsAre(42, 46, 50, 54, 58, 62)); // 21, 23, ...
    EXPECT_EQ(shader.runs, (std::vector<std::pair<int, int>> { { 4, 4 }, { 2, 2 } }));

    // A thread without a runner of its own paints nothing.
    GetShaderColors(data, 3, 10, 0, 6, colors);
    EXPECT_THAT(colors, testing::Each(0u));

    uint32_t destination[5] = { 10, 20, 30, 40, 50 };
    const uint32_t source[5] = { 1, 2, 3, 4, 5 };
    BlendWithShader(&shader, 0, source, destination, 5);
    EXPECT_THAT(destination, testing::ElementsAre(11, 22, 33, 44, 55));

    // One that has a runner of its own leaves the first alone, and paints the same.
    TestShader third;
    shader.AddRunner(3, &third);
    shader.InputState(0)->flags = shader.InputState(1)->flags = 0;
    shader.ShareSetup();
    shader.InputState(1)->flags = ShaderInputState::kDirectFetch; // busy with something else
    GetShaderColors(data, 3, 10, 0, 6, colors);
    EXPECT_THAT(colors, testing::ElementsAre(42, 46, 50, 54, 58, 62));
    EXPECT_EQ(third.runs.size(), 2u);
    PageHeap::Destroy();
}
