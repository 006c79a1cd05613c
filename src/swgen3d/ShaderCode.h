#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstdint>
#include <span>
#include <vector>

// Programs for vertices and pixels, as lists of instructions.
//
// They come as Direct3D 9 shader tokens. Every program that is accepted names only registers
// that exist, so translators need not look again.

enum ShaderOpcode : uint32_t {
    kOpNop = 0,
    kOpMov = 1,
    kOpAdd = 2,
    kOpSub = 3,
    kOpMad = 4,
    kOpMul = 5,
    kOpRcp = 6,
    kOpRsq = 7,
    kOpDp3 = 8,
    kOpDp4 = 9,
    kOpMin = 10,
    kOpMax = 11,
    kOpSlt = 12,
    kOpSge = 13,
    kOpExp = 14,
    kOpLog = 15,
    kOpLit = 16,
    kOpDst = 17,
    kOpLrp = 18,
    kOpFrc = 19,
    kOpM4x4 = 20,
    kOpM4x3 = 21,
    kOpM3x4 = 22,
    kOpM3x3 = 23,
    kOpM3x2 = 24,
    kOpDcl = 31,
    kOpPow = 32,
    kOpCrs = 33,
    kOpSgn = 34,
    kOpAbs = 35,
    kOpNrm = 36,
    kOpSinCos = 37,
    kOpMova = 46,
    kOpDefB = 47,
    kOpDefI = 48,
    kOpTexKill = 65,
    kOpTexLd = 66,
    kOpExpp = 78,
    kOpLogp = 79,
    kOpDef = 81,
    kOpCmp = 88,
    kOpDp2Add = 90,
    kOpSetP = 94,
};

enum ShaderRegisterType : uint32_t {
    kTempRegister = 0,
    kInputRegister = 1,
    kConstRegister = 2,
    kAddressRegister = 3, // of vertex programs
    kTextureRegister = 3, // of pixel programs
    kRasterOutRegister = 4,
    kColourOutRegister = 5, // of vertex programs
    kTexCoordOutRegister = 6,
    kPixelColourRegister = 8,
    kDepthOutRegister = 9,
    kSamplerRegister = 10,
    kPredicateRegister = 19,
    kNoRegister = 23,
};

enum ShaderModifier : uint32_t { kNoModifier = 0, kNegate = 1, kNot = 13 };

struct ShaderOperand {
    uint32_t number = 0;
    uint32_t type = kNoRegister;
    uint32_t modifier = kNoModifier;
    uint32_t relativeType = kAddressRegister;
    uint8_t relativeComponent = 0;
    bool isRelative = false;
    bool isLastUse = false; // nobody reads the register after this instruction
    bool isSaturated = false;
    bool isPartialPrecision = false;
    uint8_t mask = 0; // the components written, a bit each, or those read, two bits each
};

struct ShaderInstruction {
    uint32_t opcode = kOpNop;
    uint32_t control = 0; // of comparisons and texture look-ups
    bool isPredicated = false;
    bool isPredicateNegated = false;
    uint32_t usage = 0; // of a declaration
    uint32_t usageIndex = 0;
    uint32_t textureType = 0;
    ShaderOperand destination;
    ShaderOperand sources[4];
    uint32_t literals[4] = {}; // of a definition
};

// The control of texture look-ups.
constexpr uint32_t kTexProject = 1;
constexpr uint32_t kTexBias = 2;

// The comparisons of setp.
enum ShaderComparison : uint32_t {
    kGreater = 1,
    kEqual = 2,
    kGreaterEqual = 3,
    kLess = 4,
    kNotEqual = 5,
    kLessEqual = 6
};

// The number of entries from the version to the end, both included; 0 when the program can't be used.
int CountVertexShader(std::span<const uint32_t> tokens);
int CountPixelShader(std::span<const uint32_t> tokens);

class ShaderCode : public FixedObject {
public:
    static constexpr int kColourInputs = 2;
    static constexpr int kTexCoords = 8;
    static constexpr int kSamplers = 16;

    explicit ShaderCode(std::span<const uint32_t> tokens); // that one of the functions above has counted

    bool IsPixelShader() const { return m_isPixelShader; }
    uint32_t Version() const { return m_version; } // major * 256 + minor
    int Serial() const { return m_serial; }        // no two are alike
    const std::vector<ShaderInstruction>& Instructions() const { return m_instructions; }

    // What a pixel program does.
    bool WritesDepth() const { return m_writesDepth; }
    bool UsesTexKill() const { return m_usesTexKill; }
    uint32_t ReadColours() const { return m_colourUse; } // a bit for each component of each input
    uint32_t ReadTexCoords() const { return m_texCoordUse; }

private:
    void MarkLastUses();
    void FindInputUse();
    void MarkInput(const ShaderOperand& source, int offset, int components);

    bool m_isPixelShader;
    uint32_t m_version;
    int m_serial;
    std::vector<ShaderInstruction> m_instructions;
    bool m_writesDepth = false;
    bool m_usesTexKill = false;
    uint32_t m_colourUse = 0;
    uint32_t m_texCoordUse = 0;
    uint32_t m_samplerTypes[kSamplers] = {};
};

// How many registers an operand names: the rows of a matrix follow each other.
int MatrixRows(uint32_t opcode);
