#pragma once

#include <cstdint>
#include <span>
#include <vector>

// Programs of 3D content: the bytes that scripts upload for vertices and for pixels.
//
// A header of 7 bytes, then an instruction every 24 bytes.

enum class ProgramType : uint8_t { kVertex, kFragment };

constexpr size_t kProgramHeaderSize = 7;
constexpr int kMaxProgramTokens = 200;

enum ProgramRegister : uint8_t {
    kAttribute = 0,
    kConstant = 1,
    kTemporary = 2,
    kOutput = 3,
    kVarying = 4,
    kSampler = 5,
    // Only in programs that were rewritten
    kFixedConstant = 17,
    kScratch = 18,
    kInternalRegister = 19,
    kAddress = 22,
};

constexpr int kAttributes = 8;
constexpr int kVertexConstants = 128;
constexpr int kFragmentConstants = 28;
constexpr int kTemporaries = 8;
constexpr int kVaryings = 8;
constexpr int kSamplers = 8;
constexpr int kFixedConstants = 4;
constexpr int kScratches = 8;

constexpr uint8_t kIdentitySwizzle = 0xe4;
constexpr uint8_t kIndirect = 0x80; // of a source's flags

struct ProgramDestination {
    uint16_t number;
    uint8_t mask; // x, y, z, w
    uint8_t type;

    bool operator==(const ProgramDestination&) const = default;
};

struct ProgramSource {
    uint16_t number; // of the register, or of the one that holds the index
    uint8_t offset;  // added to an index
    uint8_t swizzle; // two bits for each component
    uint8_t type;
    uint8_t indexType;
    uint8_t indexComponent;
    uint8_t flags;

    bool IsIndirect() const { return flags & kIndirect; }
    bool operator==(const ProgramSource&) const = default;
};

// How a program reads a texture; takes the place of a second source.
struct SamplerDescriptor {
    uint16_t number;
    int8_t lodBias; // in 1/8 levels
    uint8_t free;
    uint8_t type;      // kSampler, when the program uses it
    uint8_t dimension; // in the upper half: 0 2D, 1 cube
    uint8_t wrap;      // in the upper half; below are special flags
    uint8_t filter;    // in the upper half; below is the mipmap mode

    bool IsUsed() const { return type == kSampler; }
    bool IsCube() const { return dimension >> 4 == 1; }
    bool IsWrapped() const { return wrap >> 4 == 1; }
    bool IsLinear() const { return filter >> 4; }
    int MipMode() const { return filter & 15; }
    int SpecialFlags() const { return wrap & 15; }
};

struct ProgramToken {
    uint32_t opcode;
    ProgramDestination destination;
    ProgramSource sources[2];

    SamplerDescriptor Sampler() const;
    bool operator==(const ProgramToken&) const = default;
};
static_assert(sizeof(ProgramToken) == 24);

enum ProgramOpcode : uint32_t {
    kOpcodeMov,
    kOpcodeAdd,
    kOpcodeSub,
    kOpcodeMul,
    kOpcodeDiv,
    kOpcodeRcp,
    kOpcodeMin,
    kOpcodeMax,
    kOpcodeFrc,
    kOpcodeSqt,
    kOpcodeRsq,
    kOpcodePow,
    kOpcodeLog,
    kOpcodeExp,
    kOpcodeNrm,
    kOpcodeSin,
    kOpcodeCos,
    kOpcodeCrs,
    kOpcodeDp3,
    kOpcodeDp4,
    kOpcodeAbs,
    kOpcodeNeg,
    kOpcodeSat,
    kOpcodeM33,
    kOpcodeM44,
    kOpcodeM43,
    kOpcodeKil = 39,
    kOpcodeTex,
    kOpcodeSge,
    kOpcodeSlt,
    kOpcodeSgn,
    kOpcodeSeq,
    kOpcodeSne,
    kOpcodeCount
};

enum OpcodeFlag : uint8_t {
    kNoDestination = 0x01,
    kFragmentOnly = 0x08,
    kMatrix = 0x10,
    kWritesXyz = 0x20,
    kReserved = 0xff,
};

enum OperandFlag : uint8_t {
    kReplicated = 0x01, // one component for all
    kOrdinary = 0x02,
    kTakesSampler = 0x08,
    kThreeRows = 0x10,
    kFourRows = 0x20,
    kDirectOnly = 0x40,
};

struct OpcodeFacts {
    char name[4];
    uint8_t flags;
    uint8_t sources[2]; // 0: not used

    bool Has(OpcodeFlag flag) const { return flags != kReserved && flags & flag; }
};

extern const OpcodeFacts kProgramOpcodes[kOpcodeCount];

// The whole instructions behind the header.
std::vector<ProgramToken> ReadTokens(std::span<const uint8_t> program);
