#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstdint>

// Pixel shaders in the token form that the graphics card's driver takes.

struct ShaderRegister {
    enum Type : int {
        kTemporary = 0,
        kInputColor = 1,
        kConstant = 2,
        kTexture = 3, // its coordinates
        kOutputColor = 8,
        kSampler = 10,
    };

    int number;
    int type;
};

// Which components an operand reads, or a result writes.
enum ShaderSwizzle : int {
    kReadX = 0x00,
    kReadY = 0x55,
    kReadZ = 0xaa,
    kReadW = 0xff,
    kReadBgra = 0xc6,
    kReadAll = 0xe4
};
enum ShaderMask : int { kWriteX = 1, kWriteXy = 3, kWriteXyz = 7, kWriteW = 8, kWriteAll = 15 };

uint32_t SourceRegister(ShaderRegister reg, int swizzle = kReadAll, int modifier = 0);
uint32_t DestinationRegister(ShaderRegister reg, int mask = kWriteAll, int modifier = 0, int shift = 0);

class ShaderTokenBuilder {
public:
    enum Opcode : int {
        kMov = 1,
        kAdd = 2,
        kMad = 4,
        kMul = 5,
        kDcl = 31,
        kTexld = 66,
        kDef = 81,
    };

    ShaderTokenBuilder() = default;
    ~ShaderTokenBuilder() { FixedFree(m_tokens); }
    ShaderTokenBuilder(const ShaderTokenBuilder&) = delete;
    ShaderTokenBuilder& operator=(const ShaderTokenBuilder&) = delete;

    const uint32_t* Tokens() const { return m_tokens; }
    int Count() const { return m_count; }

    void Push(uint32_t token); // the first one is the version
    // Operands follow; length is their number.
    void AppendInstruction(int opcode, int length, int control = 0);
    void AppendMov(uint32_t destination, uint32_t source);
    void AppendAdd(uint32_t destination, uint32_t a, uint32_t b);
    void AppendMul(uint32_t destination, uint32_t a, uint32_t b);
    void AppendMad(uint32_t destination, uint32_t a, uint32_t b, uint32_t c); // a * b + c
    void AppendTexld(uint32_t destination, uint32_t coordinates, int sampler);

    void AppendSamplerDcl(int textureType, uint32_t destination);
    void AppendInputDcl(uint32_t destination);
    void DeclareSampler2D(int sampler);

    // In the next free constant register, which is the answer.
    int DefineConstant(float x, float y, float z, float w);

    int nextConstant = 0;

private:
    void MakeRoom(int count);

    uint32_t* m_tokens = nullptr;
    int m_count = 0;
    int m_capacity = 0;
};

// Appends what turns a video frame into colours in r0. The caller has begun with the
// version; unless it has made the declarations, they are appended too and the second
// texture coordinates stay free. Interlaced fields take their chroma at half height.
void BuildVideoConversionShader(ShaderTokenBuilder& out, int videoFormat, bool isField, bool isDeclared);
