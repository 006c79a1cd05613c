#include "memory/PageHeap.h"
#include "raster/shader/ShaderInterpreter.h"
#include "raster/shader/TestShaderAssembler.h"
#include "tools/testkit/Fuzz.h"

// Loads the data as bytecode and runs it over a few pixels with all textures bound, the
// images as large as they say and no larger.
FUZZ_TARGET(PixelShader)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    TestShaderParser parser(std::vector<uint8_t>(data, data + size));
    if (!parser.Parse())
        return;
    ShaderProgram* runner = CreateShaderRunners(parser.Ops().data(), nullptr, false);
    std::vector<std::vector<uint8_t>> pictures(ShaderProgram::kMaxImages);
    for (int k = 0; k < ShaderProgram::kMaxImages; k++) {
        const int8_t kind = int8_t(k % 3);
        const int stride = 6 * (4 << kind);
        pictures[size_t(k)].resize(size_t(stride) * 2);
        runner->Image(k)->Set(6, 2, stride, kind, 4, pictures[size_t(k)].data());
    }
    runner->Run(4, 2, 4);
    DestroyShaderRunners(runner);
}
