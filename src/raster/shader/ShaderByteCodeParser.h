#pragma once

#include "raster/shader/ShaderOp.h"

#include <cstdint>
#include <unordered_map>
#include <vector>

// Reads a pixel shader's bytecode in one pass, checks it, tells its owner what the shader
// declares and turns its instructions into a list of ShaderOps.
//
// The owner serves the bytes. Its operations may leave Parse by a jump: everything that
// Parse takes hold of belongs to the object. Texts are UTF-8 and stay the owner's, valid
// as long as it lives; null means that the data ended before the text did.
class ShaderByteCodeParser {
public:
    enum Type : uint8_t {
        kFloat = 1,
        kFloat2 = 2,
        kFloat4 = 4,
        kMatrix2 = 5,
        kMatrix3 = 6,
        kMatrix4 = 7,
        kInt = 8,
        kText = 12,
        kBool4 = 16,
    };

    ShaderByteCodeParser();
    virtual ~ShaderByteCodeParser() = default;

    // From the owner's position to the end of its data. Nothing that the owner was told is
    // taken back when it fails. Once only.
    bool Parse();

    // The first record is the header. Empty after a failure.
    const std::vector<ShaderOp>& Ops() const { return m_ops; }

protected:
    virtual uint32_t ReadUInt32() = 0; // big-endian
    virtual uint16_t ReadUInt16() = 0; // big-endian
    virtual uint8_t ReadUInt8() = 0;
    virtual float ReadFloat() = 0;
    virtual const char* ReadText(int length) = 0; // without a byte-order mark
    virtual const char* ReadCText() = 0;          // up to a zero byte, which is passed
    virtual void Skip(int bytes) = 0;             // back if negative
    virtual bool HasMore() = 0;
    virtual void SetName(const char* name) = 0;
    virtual void AddKernelMetadata(const char* key, int value, const char* text) = 0;
    virtual void AddParameterMetadataText(const char* parameter, const char* key, const char* text) = 0;
    virtual void AddInput(const char* name, int input, int channels) = 0;
    // The parameter's values go into the c fields of the value records from firstRecord on.
    virtual void AddParameter(const char* name, int mask, int type, int firstRecord, int ordinal) = 0;
    // One of the arrays is null. Without a key the values are the parameter's value itself.
    virtual void AddParameterMetadataValues(
        const char* parameter, int type, const float* floats, const int* integers, const char* key)
        = 0;

private:
    struct Instruction;
    struct Slots;

    bool ParseRecord();

    // Declarations
    bool ParseDeclaration(uint8_t opcode);
    bool ParseKernelMetadata();
    bool ParseParameter();
    void ParseParameterMetadata();
    bool ParseInput();
    void AppendValueRecords(uint32_t reg, uint32_t mask, int type);

    // Instructions: false when one is not valid.
    bool ParseInstruction(const Instruction& in);
    bool EmitGeneral(const Instruction& in);
    bool EmitMatrixOrVector(const Instruction& in);
    bool EmitComparison(const Instruction& in);
    bool EmitLogic(const Instruction& in);
    bool EmitSample(const Instruction& in);
    bool EmitConstant(const Instruction& in);
    bool EmitSelect(const Instruction& in);
    bool EmitBranch(const Instruction& in);
    void EmitMatrixProduct(const Instruction& in);
    void EmitMatrixTimesVector(const Instruction& in, bool vectorFirst);
    void EmitNormalize(const Slots& d, const Slots& s);
    void EmitLength(const Slots& d, const Slots& s);
    void EmitDistance(const Slots& d, const Slots& s);
    void EmitDot(const Slots& d, const Slots& s);
    void EmitCross(const Slots& d, const Slots& s);

    ShaderOp& AppendOp(uint8_t code, int dst = 0, int a = 0, int b = 0, int c = 0);
    void Unary(uint8_t code, int dst, int a) { AppendOp(code, dst, a, dst); }
    Slots CopyToScratch(const Slots& slots, int scratch);
    // The source, or a copy of it where writing d one by one would change what is read later.
    Slots Detached(const Slots& d, const Slots& s, int scratch);
    void Finish();
    uint32_t CompactRegisters();

    std::vector<ShaderOp> m_ops;
    std::vector<uint8_t> m_elseSeen;                    // an entry for each open if
    std::unordered_map<uint32_t, int> m_floatConstants; // bits, -0.0 as 0.0, to slots
    std::unordered_map<uint32_t, int> m_integerConstants;
    int m_constantCount = 0;
    int m_outputSlot = -1;
    int m_outputMask = -1;
    int m_outputType = 0;
    uint32_t m_firstIf = 0; // 0: none
    uint32_t m_maxIfDepth = 0;
    int m_textureCount = 0;

    const char* m_parameter = nullptr; // the latest one, for its metadata
    uint32_t m_firstValue = 0;
    uint32_t m_valueCount = 0;
    int m_ordinal = 0;
};
