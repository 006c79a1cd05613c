#pragma once

#include "raster/shader/RunnerCode.h"
#include "raster/shader/ShaderInterpreter.h"

// Compiles a shader into a function that runs the rest of a row: the frame of it, and x87 and
// integer code for every operation, one lane after the other. Where no code can be made, the
// interpreter goes on.
//
// The function holds the runner in R14 and the output pixel in R15. Between operations the x87
// stack holds 1, 0, 255 and 1 / 255, from the top, unless a derived class says otherwise.
class ShaderJitX87 : public ShaderInterpreter {
public:
    ShaderJitX87(const ShaderOp* ops, const ShaderImage* images);

    bool IsCompiled() const { return m_laneCount && m_rows[m_laneCount - 1]; }

protected:
    using Address = RunnerCode::Address;

    void BeginRun() override;
    void RunRow() override;
    virtual void EmitBegin();
    // Writes the code of an operation for m_lanes.
    virtual void EmitOp(const ShaderOp& op);
    virtual void EmitAdvancePosition();

    // A register's lane, and a field of the runner.
    Address Lane(int reg, int lane) const
    {
        return { RunnerCode::kR14, (reg - m_registerCount) * int(sizeof(Register)) + 4 * lane };
    }
    template <class T> Address Field(const T& field) const
    {
        const auto offset = reinterpret_cast<const char*>(&field) - reinterpret_cast<const char*>(this);
        return { RunnerCode::kR14, int32_t(offset) };
    }
    // Read in step with the output, not at computed places.
    bool IsFetched(int image) const { return m_inputs[image].flags & ShaderInputState::kDirectFetch; }
    // Whether its columns and rows, and the steps between them in units of four bytes, have 16 bits.
    static bool IsSmall(const ShaderImage& image);
    bool IsWholeGroup() const { return m_lanes.end - m_lanes.start == m_laneCount; }
    void PushConstants();
    void PopConstants();
    // Around calls of C++ that might use the x87 unit.
    void BeginCall();
    void EndCall();

    enum Constant { kByteScale, k256, k255, k1, kMinus1, kHalf, kConstants };
    alignas(16) float m_constants[kConstants][4];
    RunnerCode m_code;
    Lanes m_lanes = {}; // that the code is for

private:
    // What code depends on, of an image.
    struct ImageForm {
        int8_t kind;
        int8_t channels;
        uint8_t fetch;
        bool isSmall;
        bool operator==(const ImageForm&) const = default;
    };

    bool NoteImages();
    void Compile();
    bool TryToCompile();
    void EmitEnd();
    void EmitBranch(const ShaderOp& op);

    void EmitLane(const ShaderOp& op, int lane);
    bool EmitCopy(const ShaderOp& op, int lane);
    bool EmitFloat(const ShaderOp& op, int lane);
    bool EmitComparison(const ShaderOp& op, int lane);
    bool EmitInteger(const ShaderOp& op, int lane);
    void EmitFunction(const ShaderOp& op, int lane);
    void EmitSample(const ShaderOp& op);
    void EmitNearestTexel(const ShaderOp& op, int lane);
    void EmitUnpackTexel(const ShaderOp& op, int lane, int offset);
    void EmitOutput(const ShaderOp& op, int lane);
    static void SampleLanes(ShaderJitX87* runner, int op, int start, int end);

    int m_registerCount;
    void (*m_rows[4])(ShaderJitX87*) = {}; // by lane count, from 1
    ImageForm m_forms[kMaxImages] = {};
    std::vector<size_t> m_jumps; // out of the open branches
    const uint8_t* m_loopTop = nullptr;
    size_t m_codeSize = 0x8000; // enough for most shaders
    bool m_usesPosition;
    bool m_gaveUp = false;
};
