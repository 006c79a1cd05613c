/*
 * Runs arbitrary bytecode through the interpreter and the three compilers to find accesses outside
 * the pictures and registers. The first input byte picks kind, channels, place and fetching of the
 * pictures, the rest goes to the parser. Programs it accepts have their register numbers checked,
 * then every form draws them on the same guarded pictures. Results aren't compared; a fault or an
 * abort is the finding.
 */
#include "memory/PageHeap.h"
#include "raster/shader/ShaderJitSSE2.h"
#include "raster/shader/TestShaderAssembler.h"
#include "tools/testkit/Fuzz.h"

#include <cstdlib>
#include <windows.h>

namespace {

constexpr int kWidth = 7;
constexpr int kRows = 3;

// Memory that faults right before or behind a picture: machine code has no other guard.
class GuardedPicture {
public:
    GuardedPicture()
        : m_page(static_cast<uint8_t*>(VirtualAlloc(nullptr, 3 * kPage, MEM_RESERVE, PAGE_NOACCESS)) + kPage)
    {
        VirtualAlloc(m_page, kPage, MEM_COMMIT, PAGE_READWRITE);
    }

    ShaderImage Place(int8_t kind, int8_t channels, bool atEnd) const
    {
        ShaderImage image;
        image.Set(kWidth, kRows, 0, kind, channels, nullptr);
        image.stride = kWidth * image.PixelSize();
        // A picture touches one edge of the page: at the end its last byte is the page's last,
        // otherwise its first byte is the page's first.
        image.pixels = atEnd ? m_page + kPage - kRows * image.stride : m_page;
        return image;
    }

private:
    static constexpr int kPage = 4096;

    uint8_t* m_page;
};

// What the compilers rely on.
void CheckRegisters(const std::vector<ShaderOp>& ops)
{
    const auto check = [&](int reg, int count = 1) {
        if (reg < 0 || reg + count > ops[0].b)
            abort();
    };
    for (const ShaderOp& op : ops) {
        // Samples and outputs use four registers in a row, one for each channel, starting at dst.
        const bool isPixel = op.code == ShaderOp::kSample || op.code == ShaderOp::kOutput;
        if (op.code != ShaderOp::kHeader && op.code != ShaderOp::kEnd && op.code != ShaderOp::kElse
            && op.code != ShaderOp::kEndIf)
            check(op.dst, isPixel ? 4 : 1);
        if (op.code <= ShaderOp::kClearIfZero || op.code == ShaderOp::kSample || op.code == ShaderOp::kSelect) {
            check(op.a);
            check(op.b);
        }
        if (op.code == ShaderOp::kSelect)
            check(op.c);
    }
}

template <class Runner> void RunAll(const ShaderOp* ops, const ShaderImage* images, uint8_t setup)
{
    ShaderProgram* const runner = ShaderInterpreter::New<Runner>(ops, images);
    ShaderInputState& position = *runner->InputState(0);
    position.xStep = position.yRowStep = 1;
    for (int k = 1; k < ShaderProgram::kMaxImages; k++) {
        if ((k + setup) % 3 == 0)
            runner->InputState(k)->flags = ShaderInputState::kDirectFetch;
    }
    // Of the 7 pixels in a row, groups of 4 cover 4 and groups of 3 cover 6.
    for (int lanes : { 4, kWidth % 4 }) {
        position.SetStart(0, 0);
        runner->Run(kWidth, kRows, lanes);
    }
    DestroyShaderRunners(runner);
}

} // namespace

// The first byte chooses the pictures, the rest is bytecode: loads it and runs it in every form.
FUZZ_TARGET(PixelShader)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    if (!size)
        return;
    const uint8_t setup = data[0];
    TestShaderParser parser(std::vector<uint8_t>(data + 1, data + size));
    if (!parser.Parse())
        return;
    const std::vector<ShaderOp>& ops = parser.Ops();
    CheckRegisters(ops);

    // Static, so the pages are reserved once and not for every input.
    static const GuardedPicture pictures[ShaderProgram::kMaxImages];
    ShaderImage images[ShaderProgram::kMaxImages];
    for (int k = 0; k < ShaderProgram::kMaxImages; k++) {
        // With setup 21, picture 2 gets kind 23 % 3 = 2, floats, with (2 + 5) % 4 + 1 = 4
        // channels, and lies at the end, as (2 + 1) % 2 is 1.
        const int8_t kind = int8_t((k + setup) % 3);
        const int8_t channels = kind == ShaderImage::kFloats ? int8_t((k + setup / 4) % 4 + 1) : 4;
        images[k] = pictures[k].Place(kind, channels, (k + setup / 16) % 2);
    }
    RunAll<ShaderInterpreter>(ops.data(), images, setup);
    RunAll<ShaderJitX87>(ops.data(), images, setup);
    RunAll<ShaderJitSSE>(ops.data(), images, setup);
    RunAll<ShaderJitSSE2>(ops.data(), images, setup);
}
