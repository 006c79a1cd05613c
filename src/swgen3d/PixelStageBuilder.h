#pragma once

#include "swgen3d/ShaderRoutineBuilder.h"

#include <algorithm>

// A colour of four pixels in fixed point: a channel for each variable, 0xffff is 1.
struct ColourRecord {
    explicit ColourRecord(CodeAssembler* assembler)
    {
        for (AsmWords& channel : channels)
            channel.SetAssembler(assembler);
    }
    AsmWords& operator[](int channel) { return channels[channel]; }
    void Free()
    {
        for (AsmWords& channel : channels)
            channel.Free();
    }

    AsmWords channels[4]; // red, green, blue, alpha
};

// A shader register of four pixels: a component for each variable.
struct VectorRegister {
    VectorRegister() = default;
    explicit VectorRegister(CodeAssembler* assembler) { SetAssembler(assembler); }
    void SetAssembler(CodeAssembler* assembler)
    {
        for (AsmFloats& component : components)
            component.SetAssembler(assembler);
    }
    AsmFloats& operator[](int component) { return components[component]; }
    void Free()
    {
        for (AsmFloats& component : components)
            component.Free();
        std::fill_n(isUnit, 4, false);
    }

    AsmFloats components[4];
    bool isUnit[4] = {}; // known to lie from 0 to 1, but for what rounding adds
};

// The mip level that a look-up reads.
struct TextureLevel {
    TextureLevel(CodeAssembler* assembler, const SamplerRecord& sampler)
        : sampler(sampler)
        , record(assembler)
    {
        for (AsmInt& base : bases)
            base.SetAssembler(assembler);
    }

    const SamplerRecord& sampler;
    AsmInt record;   // its address, unless it is always level 0
    AsmInt bases[4]; // of the texels that each pixel reads; the first for all but cubes

    AsmInt& Base(int pixel) { return bases[sampler.IsCube() ? pixel : 0]; }
    template <class Memory> Memory Field(size_t offset)
    {
        return record.HasSlot() ? Memory(record + int32_t(offset))
                                : Memory(reinterpret_cast<const char*>(&sampler.levels[0]) + offset);
    }
};

// The places of a texture that the pixels read.
struct SampledPlace {
    SampledPlace(CodeAssembler* assembler, const SamplerRecord& sampler)
        : sampler(sampler)
        , lod(assembler)
    {
        for (AsmFloats& coordinate : coordinates)
            coordinate.SetAssembler(assembler);
        for (AsmInt& face : faces)
            face.SetAssembler(assembler);
    }
    int Axes() const { return sampler.IsVolume() ? 3 : 2; }

    const SamplerRecord& sampler;
    AsmFloats coordinates[3];
    AsmFloats lod; // in the first lane
    AsmInt faces[4];
};

// The steps between a quad of 2 x 2 pixels and the picture. Each writes the code of its step;
// all choices fall while it does, by the state.
//
// Masks hold a bit for each pixel: (x, y), (x + 1, y), (x, y + 1), (x + 1, y + 1).
class PixelStageBuilder : public ShaderRoutineBuilder {
public:
    explicit PixelStageBuilder(const RenderState& state);

protected:
    // Interpolation. The row values are those where the quad's rows cross the reference column.
    void EmitInterpolate(AsmFloats& destination, AsmFloats& x, int plane, bool isPerspective);

    // Tests
    void EmitStencilTest(AsmInt& stencilRow, AsmInt& x, AsmInt& stencilMask);
    void EmitDepthTest(AsmInt& depthRow, AsmInt& x, AsmFloats& depth, AsmInt& passMask);
    void EmitStencilUpdate(AsmInt& stencilRow, AsmInt& x, AsmInt& stencilMask, AsmInt& passMask, AsmInt& coverage);
    void EmitStencilCompare(AsmWords& value, CompareMode mode);
    void EmitStencilOperation(AsmWords& result, AsmWords& stored, StencilOperation operation);
    void EmitStencilOpMerge(
        AsmWords& result, AsmWords& stored, const StencilFace& face, AsmInt& passMask, AsmInt& stencilMask);

    // Conversions
    void EmitFloatToFixed(AsmWords& result, AsmFloats& value, const Mem128& scale); // signed, saturated
    void EmitFloatToUnorm16(AsmWords& result, AsmFloats& value);                    // of values from 0 to 1
    void EmitFixed12ToFloat(AsmFloats& result, AsmWords& value);
    void EmitSnorm16ToFloat(AsmFloats& result, AsmWords& value);
    void EmitUnorm16ToFloat(AsmFloats& result, AsmWords& value);
    void EmitTableLookup(ColourRecord& colour, const uint16_t* table); // not of alpha
    void EmitLinearToSrgb16(ColourRecord& colour);
    void EmitSrgbToLinear12(ColourRecord& colour);

    // Arithmetic. The result may be a source.
    void EmitReciprocal(AsmFloats& result, AsmFloats& value, bool isPartial);
    void EmitReciprocalSqrt(AsmFloats& result, AsmFloats& value, bool isPartial); // of the magnitude
    void EmitTranspose4(AsmFloats& q0, AsmFloats& q1, AsmFloats& q2, AsmFloats& q3);

    // Textures
    struct TextureLookup {
        int sampler;
        bool isProjected; // divided by q
        bool hasBias;     // q is added to the level
    };
    void EmitSampleTexture(VectorRegister& destination, VectorRegister& coordinates, const TextureLookup& lookup);

    // Colours
    void EmitFogFixedPoint(ColourRecord& colour, AsmFloats& fog, AsmFloats& depth);
    void EmitFogFloat(VectorRegister& colour, AsmFloats& fog, AsmFloats& depth);
    void EmitBlend(int target, AsmInt& row, ColourRecord& colour, AsmInt& x);
    void EmitBlendFloat(int target, AsmInt& row, VectorRegister& colour, AsmInt& x);
    void EmitWriteFixedPoint(int target, AsmInt& row, AsmInt& x, ColourRecord& colour, AsmInt& passMask);
    void EmitWriteFloat(int target, AsmInt& row, AsmInt& x, VectorRegister& colour, AsmInt& passMask);
    void EmitWriteBytes(int target, AsmInt& row, AsmInt& x, VectorRegister& colour, AsmInt& passMask);

    AsmInt m_record; // the address of the triangle's SetupRecord
    AsmFloats m_rowValues[kPlaneCount];
    AsmFloats m_w;
    VectorRegister m_temps[32];
    VectorRegister m_colours[ShaderCode::kColourInputs];
    VectorRegister m_texCoords[ShaderCode::kTexCoords];
    VectorRegister m_predicate;
    VectorRegister m_colourOutputs[4];
    VectorRegister m_depthOutput;

private:
    static const ShaderFunctions& PixelFunctions();

    void EmitTextureAddress(AsmWords& result, AsmFloats& coordinate, AddressMode mode);
    void EmitBorderMask(AsmWords& result, AsmFloats& coordinate);
    void EmitBorder(ColourRecord& colour, SampledPlace& place);
    void EmitCoordinateStep(AsmWords& result, AsmWords& coordinate, TextureLevel& level, int axis, bool isForward);
    void EmitMipLevel(SampledPlace& place, AsmFloats& u, AsmFloats& v, AsmFloats& q, bool hasBias);
    void EmitLevelAddress(TextureLevel& level, SampledPlace& place, int number);
    void EmitCubeFace(SampledPlace& place, AsmFloats& s0, AsmFloats& t0, VectorRegister& direction);
    void EmitSampledPlace(SampledPlace& place, VectorRegister& coordinates, const TextureLookup& lookup);
    void EmitTexelIndexes(AsmInt (&indexes)[4], AsmWords (&coordinates)[3], TextureLevel& level);
    void EmitFetchTexels(ColourRecord& colour, AsmWords (&coordinates)[3], TextureLevel& level);
    void EmitFetchFloatTexels(VectorRegister& colour, AsmWords (&coordinates)[3], TextureLevel& level);
    void EmitFilterLevelFixedPoint(ColourRecord& colour, SampledPlace& place, int number);
    void EmitSmoothBytes(VectorRegister& colour, SampledPlace& place, int number);
    struct TexelSquares;
    void EmitSquarePlaces(TexelSquares& squares, SampledPlace& place, TextureLevel& level);
    void EmitSquareWeights(TexelSquares& squares, TextureLevel& level);
    void EmitSquareNumbers(TexelSquares& squares, TextureLevel& level);
    void EmitLoadSquares(TexelSquares& squares, TextureLevel& level);
    void EmitLoadTexelPairs(TexelSquares& squares, TextureLevel& level, bool areNeighbours);
    void EmitMixSquares(VectorRegister& colour, TexelSquares& squares);
    void EmitFilterLevelFloat(VectorRegister& colour, SampledPlace& place, int number);
    void EmitFilterMipsFixedPoint(ColourRecord& colour, SampledPlace& place);
    void EmitFilterMipsFloat(VectorRegister& colour, SampledPlace& place);
    void EmitCompleteChannels(ColourRecord& colour, const SamplerRecord& sampler);

    void EmitFogFactor(AsmFloats& fog, AsmFloats& depth);
    void EmitReadFixedPoint(int target, AsmInt& row, AsmInt& x, ColourRecord& colour);
    void EmitReadFloat(int target, AsmInt& row, AsmInt& x, VectorRegister& colour);
};
