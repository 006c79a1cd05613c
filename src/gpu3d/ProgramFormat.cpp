#include "gpu3d/ProgramFormat.h"

#include <cstring>

constexpr OpcodeFacts kProgramOpcodes[kOpcodeCount] = {
    { "mov", 0, { kOrdinary, 0 } },
    { "add", 0, { kOrdinary, kOrdinary } },
    { "sub", 0, { kOrdinary, kOrdinary } },
    { "mul", 0, { kOrdinary, kOrdinary } },
    { "div", 0, { kOrdinary, kOrdinary } },
    { "rcp", 0, { kOrdinary, 0 } },
    { "min", 0, { kOrdinary, kOrdinary } },
    { "max", 0, { kOrdinary, kOrdinary } },
    { "frc", 0, { kOrdinary, 0 } },
    { "sqt", 0, { kOrdinary, 0 } },
    { "rsq", 0, { kOrdinary, 0 } },
    { "pow", 0, { kOrdinary, kOrdinary } },
    { "log", 0, { kOrdinary, 0 } },
    { "exp", 0, { kOrdinary, 0 } },
    { "nrm", kWritesXyz, { kOrdinary, 0 } },
    { "sin", 0, { kOrdinary, 0 } },
    { "cos", 0, { kOrdinary, 0 } },
    { "crs", kWritesXyz, { kOrdinary, kOrdinary } },
    { "dp3", 0, { kOrdinary, kOrdinary } },
    { "dp4", 0, { kOrdinary, kOrdinary } },
    { "abs", 0, { kOrdinary, 0 } },
    { "neg", 0, { kOrdinary, 0 } },
    { "sat", 0, { kOrdinary, 0 } },
    { "m33", kMatrix | kWritesXyz, { kOrdinary, kOrdinary | kThreeRows } },
    { "m44", kMatrix, { kOrdinary, kOrdinary | kFourRows } },
    { "m43", kMatrix | kWritesXyz, { kOrdinary, kOrdinary | kThreeRows } },
    { "ifz", kReserved, {} },
    { "inz", kReserved, {} },
    { "ife", kReserved, {} },
    { "ine", kReserved, {} },
    { "ifg", kReserved, {} },
    { "ifl", kReserved, {} },
    { "ieg", kReserved, {} },
    { "iel", kReserved, {} },
    { "els", kReserved, {} },
    { "eif", kReserved, {} },
    { "rep", kReserved, {} },
    { "erp", kReserved, {} },
    { "brk", kReserved, {} },
    { "kil", kNoDestination | kFragmentOnly, { kOrdinary | kReplicated, 0 } },
    { "tex", kFragmentOnly, { kOrdinary | kDirectOnly, kTakesSampler | kDirectOnly } },
    { "sge", 0, { kOrdinary, kOrdinary } },
    { "slt", 0, { kOrdinary, kOrdinary } },
    { "sgn", kReserved, {} },
    { "seq", 0, { kOrdinary, kOrdinary } },
    { "sne", 0, { kOrdinary, kOrdinary } },
};
static_assert(*kProgramOpcodes[kOpcodeCount - 1].name);

SamplerDescriptor ProgramToken::Sampler() const
{
    SamplerDescriptor descriptor;
    static_assert(sizeof descriptor == sizeof sources[1]);
    memcpy(&descriptor, &sources[1], sizeof descriptor);
    return descriptor;
}

std::vector<ProgramToken> ReadTokens(std::span<const uint8_t> program)
{
    std::vector<ProgramToken> tokens;
    if (program.size() > kProgramHeaderSize) {
        tokens.resize((program.size() - kProgramHeaderSize) / sizeof(ProgramToken));
        if (!tokens.empty())
            memcpy(tokens.data(), program.data() + kProgramHeaderSize, tokens.size() * sizeof(ProgramToken));
    }
    return tokens;
}
