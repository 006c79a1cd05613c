/*
 * Turns the fuzzer's bytes into two shader programs, a texture with its smaller levels, some
 * states and six vertices, and draws them once. The bytes are taken from a single stream that goes
 * on with zeros after its end, so even an empty input makes a scene. Texels, colours and depths
 * lie at the end of blocks whose following pages are not committed, so that an access past them
 * faults. Renderer and blocks last from round to round while the surfaces don't, so the renderer
 * has to let go of these before a round ends.
 */
#include "memory/PageHeap.h"
#include "swgen3d/PlainRenderer.h"
#include "swgen3d/TestPrograms.h"
#include "tools/testkit/Fuzz.h"

#include <cstring>

// Programs, vertices and constants as content may give them. Behind each picture lies memory that
// can't be touched.

namespace {

class Input {
public:
    Input(const uint8_t* data, size_t size)
        : m_data(data)
        , m_size(size)
    {
    }
    // Takes one byte whatever the limit, which must not be 0: a byte of 200 with a limit of 12
    // gives 8. Limits above 256 would leave their upper values out of reach.
    uint32_t Next(uint32_t limit)
    {
        const uint32_t byte = m_place < m_size ? m_data[m_place++] : 0;
        return byte % limit;
    }
    // An odd lowest bit keeps the four bytes as they are, which lets NaN, infinities and huge
    // values through. Otherwise the first byte alone gives a tame number from -2 to just under 2:
    // 0xc0 becomes (192 - 128) / 64 = 1. After the end of the data the result is -2.
    float Number()
    {
        uint32_t bits = 0;
        for (int i = 0; i < 4; i++)
            bits = bits << 8 | Next(256);
        float value;
        memcpy(&value, &bits, sizeof value);
        return bits & 1 ? value : float(int(bits >> 24) - 128) / 64;
    }
    bool IsAtEnd() const { return m_place >= m_size; }

private:
    const uint8_t* m_data;
    size_t m_size;
    size_t m_place = 0;
};

// Blocks that end with a page that is there, the next one being none.
class GuardedMemory {
public:
    // Blocks are handed out in turn and come round again after 64 calls, so what one round holds
    // at a time must fit in that many. A size may not exceed kBlockSize.
    uint8_t* Take(size_t size)
    {
        if (m_used == kBlocks)
            m_used = 0;
        uint8_t*& block = m_blocks[m_used++];
        // Twice the block size is reserved but just the first half committed; the second half is
        // what stops an access behind the end.
        if (!block) {
            block = static_cast<uint8_t*>(AllocCodeMemory(2 * kBlockSize));
            CommitCodeMemory(block, kBlockSize);
        }
        memset(block, 0, kBlockSize);
        // Rounding to 16 keeps the start aligned at the price of a small gap: 20 bytes begin 32
        // before the end and leave 12 unused.
        return block + kBlockSize - (size + 15) / 16 * 16;
    }

private:
    static constexpr int kBlocks = 64;
    static constexpr size_t kBlockSize = 0x4000;

    uint8_t* m_blocks[kBlocks] = {};
    int m_used = 0;
};

constexpr uint32_t kOpcodes[] = { kOpMov, kOpAdd, kOpSub, kOpMad, kOpMul, kOpRcp, kOpRsq, kOpDp3, kOpDp4, kOpMin,
    kOpMax, kOpSlt, kOpSge, kOpExp, kOpLog, kOpLit, kOpDst, kOpLrp, kOpFrc, kOpM4x4, kOpM4x3, kOpM3x4, kOpM3x3, kOpM3x2,
    kOpPow, kOpCrs, kOpSgn, kOpAbs, kOpNrm, kOpSinCos, kOpMova, kOpTexKill, kOpTexLd, kOpCmp, kOpDp2Add, kOpSetP };

// A vertex program first passes its position on, and a pixel program finally moves temporary 0 to
// the colour, so that there is something to draw and random results can show up in it. Up to 11
// random instructions lie between. The caller has to check the result for null.
std::shared_ptr<ShaderCode> RandomProgram(Input& input, bool isPixelProgram)
{
    TestProgram program(isPixelProgram ? kPixelProgram : kVertexProgram);
    if (!isPixelProgram)
        program.Add(kOpMov, Out(kRasterOutRegister, 0), { In(kInputRegister, 0) });
    for (uint32_t i = input.Next(12); i > 0; i--) {
        const uint32_t opcode = kOpcodes[input.Next(std::size(kOpcodes))];
        const auto source = [&] {
            const int type = int(input.Next(4));
            const uint32_t token
                = In(type, int(input.Next(type == kConstRegister ? 32 : 4)), int(input.Next(256)), int(input.Next(2)));
            return token;
        };
        // The first row is for vertex programs, the second for pixel programs; naming the
        // temporaries twice there gives them half of the writes.
        static constexpr int kTargets[2][4]
            = { { kTempRegister, kTexCoordOutRegister, kColourOutRegister, kAddressRegister },
                  { kTempRegister, kTempRegister, kPixelColourRegister, kDepthOutRegister } };
        const int type = kTargets[isPixelProgram][input.Next(4)];
        // The mask runs from 1 to 15, so at least one component is written.
        const uint32_t target = Out(type, int(input.Next(type == kTempRegister ? 8 : 1)), int(1 + input.Next(15)));
        const uint32_t a = source(), b = source(), c = source();
        // A texture lookup needs a sampler as its second source. A quarter of the other vertex
        // instructions read a constant relative to the address register, which bit 13 asks for.
        // The rest get three sources even where the opcode takes fewer.
        if (opcode == kOpTexLd)
            program.Add(opcode, target, { a, In(kSamplerRegister, int(input.Next(2))) }, int(input.Next(4)));
        else if (!isPixelProgram && input.Next(4) == 0)
            program.Add(
                opcode, target, { In(kConstRegister, int(input.Next(250))) | 1 << 13, In(kAddressRegister, 0, 0) });
        else
            program.Add(opcode, target, { a, b, c }, int(input.Next(8)));
    }
    if (isPixelProgram)
        program.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kTempRegister, 0) });
    return program.Make();
}

} // namespace

FUZZ_TARGET(SoftRenderer)
{
    static const bool hasHeap = PageHeap::Create();
    if (!hasHeap)
        return;
    static SoftRenderer renderer(nullptr);
    static GuardedMemory memory;
    Input input(data, size);
    Scene scene;
    scene.vertexProgram = RandomProgram(input, false);
    scene.pixelProgram = RandomProgram(input, true);
    if (!scene.vertexProgram || !scene.pixelProgram)
        return;
    for (Float4& constant : scene.vertexConstants)
        constant = { input.Number(), input.Number(), input.Number(), input.Number() };
    // The order matters: a target is picked from the first six, a texture from the whole list.
    static constexpr PixelFormat kFormats[]
        = { kA8R8G8B8, kX8R8G8B8, kA16B16G16R16, kG16R16, kR32F, kA32B32G32R32F, kL8, kV8U8 };
    SceneTexture& texture = scene.textures[0];
    texture.type = TextureType(input.Next(3));
    texture.filter = input.Next(2) ? TextureFilter::kLinear : TextureFilter::kPoint;
    texture.mipFilter = MipFilter(input.Next(4));
    for (AddressMode& mode : texture.addressModes)
        mode = AddressMode(input.Next(5));
    const PixelFormat format = kFormats[input.Next(std::size(kFormats))];
    int edge = int(1 + input.Next(9));
    // An edge of 9 gives levels of 9, 4, 2 and 1.
    for (int level = 0; level < 4; level++, edge = std::max(edge / 2, 1)) {
        for (auto& face : texture.levels) {
            const int depth = texture.type == TextureType::kVolume ? edge : 1;
            face[level] = std::make_shared<SoftSurface>(edge, edge, depth, format, SoftSurface::Use::kTexture, false,
                memory.Take(size_t(edge * edge * depth * BytesPerPixel(format))));
        }
    }
    scene.depthEnable = input.Next(2);
    scene.stencilEnable = input.Next(2);
    scene.front.pass = StencilOperation(input.Next(8));
    scene.blend = input.Next(2);
    scene.colourBlend = { BlendFactor(input.Next(13)), BlendFactor(input.Next(13)), BlendOperation(input.Next(5)) };
    scene.alphaBlend = scene.colourBlend;
    for (int i = 0; i < 6; i++) {
        SceneVertex& vertex = scene.vertices.emplace_back();
        vertex.position = { input.Number(), input.Number(), input.Number(), input.Number() };
        vertex.colours[0] = vertex.texCoords[0] = { input.Number(), input.Number(), input.Number(), input.Number() };
        scene.indexes.push_back(uint16_t(input.Next(8))); // some point behind the last vertex
    }
    const int width = int(1 + input.Next(9));
    const int height = int(1 + input.Next(9));
    // Targets are stored in whole quads, so 9 by 5 pixels need room for 10 by 6.
    const int pixels = (width + 1) / 2 * 2 * ((height + 1) / 2 * 2);
    const PixelFormat targetFormat = kFormats[input.Next(6)];
    SceneTarget target(width, height, targetFormat, memory.Take(size_t(pixels * BytesPerPixel(targetFormat))),
        memory.Take(size_t(pixels) * sizeof(float)));
    DrawWithRenderer(renderer, scene, target);
    // Surfaces go away with this round.
    scene.textures[0] = {};
    // The renderer is static and would otherwise keep surfaces whose blocks the next rounds use
    // again.
    for (int level = 0; level < SamplerRecord::kMaxLevels; level++)
        renderer.SetTexture2D(0, level, nullptr);
    renderer.SetRenderTarget(0, nullptr);
    renderer.SetDepthStencil(nullptr);
}
