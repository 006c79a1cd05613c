/*
 * Translates shader bytecode into a flat list of ShaderOps. Parse reads record after record:
 * declarations describe parameters, inputs and the output, while instructions are broken down into
 * operations on slots, a slot being register * 4 + component. The operations take effect in the
 * order in which they are appended, so the Emit methods must not overwrite a component that a
 * later one still reads; they use Detached or scratch slots for that. At the end Finish appends
 * the output, renumbers the slots densely and fills in the header, which the constructor has put
 * at index 0.
 */
#include "raster/shader/ShaderByteCodeParser.h"

#include "raster/shader/RegisterSet.h"
#include "raster/shader/WriteMask.h"
#include "runtime/PlayerTrace.h"

#include <bit>
#include <cstring>

namespace {

constexpr uint32_t kIntegerFile = 0x8000; // bit of a register number
constexpr int kCompareResult = 0x20000;   // integer register 0
// The 65536 register numbers of four components take slots 0 to 0x3ffff, so constants begin right
// behind them. kMaxConstants times four slots fill the room up to kScratch exactly.
constexpr int kConstantSlots = 0x40000;
constexpr int kScratch = 0x60000;
// A 4x4 matrix product works in 17 slots from kScratch on, 16 sums and one product, and the gap is
// 32.
constexpr int kSourceCopy = 0x60020; // beyond what the longest sequence uses
constexpr int kMaxConstants = 32768;
// Operations store texture + 1, so the inputs of samples run from 1 to 15.
constexpr int kMaxTexture = 14;

enum Opcode : uint8_t {
    kOpDivide = 0x05,
    kOpFloatToInt = 0x1e,
    kOpIntToFloat = 0x1f,
    kOpMatrixProduct = 0x20,
    kOpMatrixTimesVector = 0x21,
    kOpVectorTimesMatrix = 0x22,
    kOpNormalize = 0x23,
    kOpLength = 0x24,
    kOpDistance = 0x25,
    kOpDot = 0x26,
    kOpCross = 0x27,
    kOpAllEqual = 0x28,
    kOpAnyDifferent = 0x29,
    kOpLess = 0x2a,
    kOpLessEqual = 0x2b,
    kOpNot = 0x2c,
    kOpXor = 0x2f,
    kOpSampleNearest = 0x30,
    kOpSampleBilinear = 0x31,
    kOpConstant = 0x32,
    kOpSelect = 0x33,
    kOpIf = 0x34,
    kOpElse = 0x35,
    kOpEndIf = 0x36,
    kOpFloatBits = 0x37,
    kOpFloatToBool = 0x38,
    kOpIntCopy = 0x39,
    kOpIntToBool = 0x3a,
    kOpEqual = 0x3b,
    kOpNotEqual = 0x3c,
    kOpAny = 0x3d,
    kOpAll = 0x3e,
};

enum Declaration : uint8_t {
    kKernelMetadata = 0xa0,
    kParameter = 0xa1,
    kParameterMetadata = 0xa2,
    kInput = 0xa3,
    kName = 0xa4,
    kVersion = 0xa5,
};

// The operations that work on one component after the other.
enum class Files : uint8_t { Float, Same, IntFromFloat, FloatFromInt, Integer };

// An opcode that becomes one operation for each component. integerCode is used when the target is
// an integer register; where it is 0, files rules such targets out, so the 0 is not emitted.
struct GeneralRule {
    uint8_t opcode;
    uint8_t floatCode;
    uint8_t integerCode;
    Files files;
    bool forMatrices;
};

constexpr GeneralRule kGeneralRules[] = {
    { 0x01, ShaderOp::kAdd, ShaderOp::kIntAdd, Files::Same, true },
    { 0x02, ShaderOp::kSubtract, ShaderOp::kIntSubtract, Files::Same, true },
    { 0x03, ShaderOp::kMultiply, ShaderOp::kIntMultiply, Files::Same, true },
    { 0x04, ShaderOp::kReciprocal, 0, Files::Float, true },
    { kOpDivide, ShaderOp::kDivide, ShaderOp::kIntDivide, Files::Same, false },
    { 0x06, ShaderOp::kAtan2, 0, Files::Float, false },
    { 0x07, ShaderOp::kPow, 0, Files::Float, false },
    { 0x08, ShaderOp::kMod, 0, Files::Float, false },
    { 0x09, ShaderOp::kMin, 0, Files::Float, false },
    { 0x0a, ShaderOp::kMax, 0, Files::Float, false },
    { 0x0b, ShaderOp::kStep, 0, Files::Float, false },
    { 0x0c, ShaderOp::kSin, 0, Files::Float, false },
    { 0x0d, ShaderOp::kCos, 0, Files::Float, false },
    { 0x0e, ShaderOp::kTan, 0, Files::Float, false },
    { 0x0f, ShaderOp::kAsin, 0, Files::Float, false },
    { 0x10, ShaderOp::kAcos, 0, Files::Float, false },
    { 0x11, ShaderOp::kAtan, 0, Files::Float, false },
    { 0x12, ShaderOp::kExp, 0, Files::Float, false },
    { 0x13, ShaderOp::kExp2, 0, Files::Float, false },
    { 0x14, ShaderOp::kLog, 0, Files::Float, false },
    { 0x15, ShaderOp::kLog2, 0, Files::Float, false },
    { 0x16, ShaderOp::kSqrt, 0, Files::Float, false },
    { 0x17, ShaderOp::kInverseSqrt, 0, Files::Float, false },
    { 0x18, ShaderOp::kAbs, 0, Files::Float, false },
    { 0x19, ShaderOp::kSign, 0, Files::Float, false },
    { 0x1a, ShaderOp::kFloor, 0, Files::Float, false },
    { 0x1b, ShaderOp::kCeil, 0, Files::Float, false },
    { 0x1c, ShaderOp::kFract, 0, Files::Float, false },
    { 0x1d, ShaderOp::kCopy, ShaderOp::kCopy, Files::Same, true },
    { kOpFloatToInt, ShaderOp::kFloatToInt, ShaderOp::kFloatToInt, Files::IntFromFloat, false },
    { kOpIntToFloat, ShaderOp::kIntToFloat, 0, Files::FloatFromInt, false },
    { kOpMatrixProduct, ShaderOp::kCopy, 0, Files::Float, false }, // without a matrix
    { kOpFloatBits, ShaderOp::kCopy, ShaderOp::kCopy, Files::IntFromFloat, false },
    { kOpIntCopy, ShaderOp::kCopy, ShaderOp::kCopy, Files::Integer, false },
};

// Checked before code is chosen from a rule. Same accepts two float or two integer registers,
// which lets one opcode such as add serve both files.
bool FilesMatch(Files files, bool integerTarget, bool integerSource)
{
    switch (files) {
    case Files::Float:
        return !integerTarget && !integerSource;
    case Files::Same:
        return integerTarget == integerSource;
    case Files::IntFromFloat:
        return integerTarget && !integerSource;
    case Files::FloatFromInt:
        return !integerTarget && integerSource;
    case Files::Integer:
        return integerTarget && integerSource;
    }
    return false;
}

// Register numbers are stored low byte first but arrive in words read high byte first, so 0x0500
// means register 5. Bits above the lowest 16 are dropped, which lets callers pass a shifted word
// without masking it.
constexpr uint32_t SwapBytes16(uint32_t value)
{
    return (value & 0xff) << 8 | (value >> 8 & 0xff);
}

// Two bits a component, the first in the top pair: 0x1b selects x, y, z, w. Bits above the lowest
// eight have no effect, and EmitSelect relies on that when it passes a shifted word.
int Selector(uint32_t swizzle, int k)
{
    return swizzle >> (6 - 2 * k) & 3;
}

// A matrix takes whole registers: 2x2 one, others a register a row.
int MatrixElement(uint32_t reg, int dimension, int row, int column)
{
    // Row 1, column 2 of a 3x3 matrix in register 4 is slot (4 + 1) * 4 + 2 = 22. The fourth
    // component of its rows is not used.
    return dimension == 2 ? int(reg) * 4 + row * 2 + column : int(reg + uint32_t(row)) * 4 + column;
}

bool MatrixFits(uint32_t reg, int dimension)
{
    // The low 15 bits count within one file. A 3x3 matrix at 0x7ffe would end at 0x8001 and is
    // refused, because it would run from the float file into the integer one.
    return (reg & 0x7fff) + uint32_t(dimension == 2 ? 1 : dimension) <= 0x8000;
}

} // namespace

// The components of an operand as slot numbers, in the order in which they are worked on. Sixteen
// hold a 4x4 matrix, the largest operand. Add does not check the room, so counts must stay within
// four and dimensions within 4.
struct ShaderByteCodeParser::Slots {
    int count = 0;
    int slot[16] = {};

    void Add(int value) { slot[count++] = value; }
    int operator[](int k) const { return slot[k]; }

    static Slots Masked(uint32_t reg, uint32_t mask, int count)
    {
        Slots slots;
        for (int k = 0; k < count; k++)
            slots.Add(int(reg) * 4 + MaskBitIndex(k, mask));
        return slots;
    }
    static Slots Selected(uint32_t reg, uint32_t swizzle, int count)
    {
        Slots slots;
        for (int k = 0; k < count; k++)
            slots.Add(int(reg) * 4 + Selector(swizzle, k));
        return slots;
    }
    static Slots Matrix(uint32_t reg, int dimension)
    {
        Slots slots;
        for (int i = 0; i < dimension * dimension; i++)
            slots.Add(MatrixElement(reg, dimension, i / dimension, i % dimension));
        return slots;
    }
};

// The two words of a record, split into fields. From the top down the first has opcode, target
// register, mask, dimension and size, the second source register, swizzle and texture. A float
// constant takes the whole second word as its value instead.
struct ShaderByteCodeParser::Instruction {
    uint8_t opcode;
    uint8_t mask;      // bit 3 is component 0
    uint8_t dimension; // of matrices; 0: none
    uint8_t size;
    uint8_t swizzle;
    uint8_t texture;
    uint32_t dst;
    uint32_t src;
    uint32_t value; // the second half as a whole

    // A stored dimension of 1 to 3 stands for 2 to 4, and a stored size of 0 to 3 for 1 to 4.
    Instruction(uint32_t first, uint32_t second)
        : opcode(uint8_t(first >> 24))
        , mask(first >> 4 & 15)
        , dimension(first & 12 ? uint8_t((first >> 2 & 3) + 1) : 0)
        , size((first & 3) + 1)
        , swizzle(uint8_t(second >> 8))
        , texture(uint8_t(second))
        , dst(SwapBytes16(first >> 8))
        , src(SwapBytes16(second >> 16))
        , value(second)
    {
    }

    bool IntegerTarget() const { return dst & kIntegerFile; }
    bool IntegerSource() const { return src & kIntegerFile; }
    bool BothFloat() const { return !IntegerTarget() && !IntegerSource(); }
    bool BothInteger() const { return IntegerTarget() && IntegerSource(); }
    bool SameFile() const { return IntegerTarget() == IntegerSource(); }
    int Bits() const { return MaskBitCount(mask); }

    // ParseInstruction asks this first, so the Emit methods can build on it. Normally the mask has
    // as many bits as the source has components. A length has one target component whatever the
    // size, a sample takes two coordinates, and for a select the size here is that of the
    // condition, not of the values. Opcodes above kOpSelect are checked by their own methods.
    bool SizesFit() const
    {
        if (opcode > kOpSelect)
            return true;
        if (dimension)
            return BothFloat() && MatrixFits(dst, dimension) && MatrixFits(src, dimension);
        switch (opcode) {
        case kOpConstant:
            return true;
        case kOpLength:
            return Bits() == 1;
        case kOpSampleNearest:
        case kOpSampleBilinear:
            return size == 2;
        case kOpSelect:
            return size == 1;
        default:
            return Bits() == size;
        }
    }
};

ShaderByteCodeParser::ShaderByteCodeParser()
{
    // Reserves index 0 for the header. Since an if can't be there, m_firstIf can use 0 for none.
    AppendOp(ShaderOp::kHeader);
}

// The reference holds until the next append, because m_ops may move when it grows.
ShaderOp& ShaderByteCodeParser::AppendOp(uint8_t code, int dst, int a, int b, int c)
{
    return m_ops.emplace_back(ShaderOp { code, 0, 0, 0, dst, a, b, c });
}

bool ShaderByteCodeParser::Parse()
{
    bool valid = true;
    while (valid && HasMore())
        valid = ParseRecord();
    // Besides valid records it takes closed ifs and a declared output of one to four floats.
    // Otherwise the list is emptied, so that a half-translated shader leaves no operations behind.
    if (valid && m_elseSeen.empty() && m_outputSlot >= 0 && m_outputType >= kFloat && m_outputType <= kFloat4) {
        Finish();
        return true;
    }
    m_ops.clear();
    return false;
}

bool ShaderByteCodeParser::ParseRecord()
{
    const uint32_t first = ReadUInt32();
    const uint32_t second = ReadUInt32();
    const uint8_t opcode = uint8_t(first >> 24);
    if (opcode <= kOpAll)
        return ParseInstruction(Instruction(first, second));
    if (opcode >= kKernelMetadata && opcode <= kVersion) {
        // Eight bytes have been read, which suits instructions. Declarations vary in length, so
        // the position goes back to the byte after the opcode.
        Skip(-7);
        return ParseDeclaration(opcode);
    }
    TraceAssert();
    return false;
}

void ShaderByteCodeParser::Finish()
{
    AppendOp(ShaderOp::kOutput, m_outputSlot).mask = uint8_t(m_outputMask);
    AppendOp(ShaderOp::kEnd);
    // The first if carries the greatest nesting depth in a, a field that CompactRegisters leaves
    // alone for an if.
    if (m_firstIf)
        m_ops[m_firstIf].a = int(m_maxIfDepth);
    // Renumbering comes before the header is filled in, because b is the number of registers it
    // leaves. dst counts the operations, header and end included.
    const uint32_t registers = CompactRegisters();
    ShaderOp& header = m_ops[0];
    header.dst = int(m_ops.size());
    header.a = m_outputType;
    header.b = int(registers);
    header.c = m_textureCount;
}

// ---- Declarations

bool ShaderByteCodeParser::ParseDeclaration(uint8_t opcode)
{
    switch (opcode) {
    case kKernelMetadata:
        return ParseKernelMetadata();
    case kParameter:
        return ParseParameter();
    case kParameterMetadata:
        ParseParameterMetadata();
        return true;
    case kInput:
        return ParseInput();
    case kName:
        if (const char* name = ReadText(int(SwapBytes16(ReadUInt16()))))
            SetName(name);
        return true;
    default:
        return ReadUInt32() == 0x01000000; // version 1, little-endian
    }
}

// The value is read even if there is no key, so that the next record starts at the right place. A
// type other than text or int ends the parsing.
bool ShaderByteCodeParser::ParseKernelMetadata()
{
    const uint8_t type = ReadUInt8();
    const char* key = ReadCText();
    if (type == kText) {
        const char* text = ReadCText();
        if (key && text)
            AddKernelMetadata(key, 0, text);
        return true;
    }
    if (type == kInt) {
        const int value = int(SwapBytes16(ReadUInt16()));
        if (key)
            AddKernelMetadata(key, value, nullptr);
        return true;
    }
    TraceAssert();
    return false;
}

// Parameters go three ways. _OutCoord becomes operations that load the pixel position, the output
// is merely noted for Finish, and the rest are announced by AddParameter and get one kValue record
// for each component. An output or _OutCoord takes no ordinal.
bool ShaderByteCodeParser::ParseParameter()
{
    constexpr uint8_t kOutputQualifier = 2;

    const uint8_t qualifier = ReadUInt8();
    const uint8_t type = ReadUInt8();
    const uint32_t reg = SwapBytes16(ReadUInt16());
    const uint32_t mask = ReadUInt8() & 15;
    if (type == kText)
        TraceAssert();
    if (type < kFloat || type > kBool4 || type == kText)
        return false;
    const char* name = ReadCText();
    if (!name)
        return true;

    m_parameter = name;
    m_firstValue = uint32_t(m_ops.size());
    // Stays 0 for _OutCoord and the output, so a default value given for them changes no
    // operation.
    m_valueCount = 0;
    if (!strcmp(name, "_OutCoord")) {
        if (qualifier != 1 || type != kFloat2)
            return false;
        const Slots slots = Slots::Masked(reg, mask, 2);
        AppendOp(ShaderOp::kLoadX, slots[0]);
        if (MaskBitCount(mask) >= 2)
            AppendOp(ShaderOp::kLoadY, slots[1]);
        return true;
    }
    if (qualifier == kOutputQualifier) {
        // The first slot of the register, whatever the mask, which Finish stores separately in the
        // output operation.
        m_outputSlot = int(reg) * 4;
        m_outputMask = int(mask);
        m_outputType = type;
        return true;
    }
    if (type >= kMatrix2 && type <= kMatrix4 && !MatrixFits(reg, type - kMatrix2 + 2))
        return false;
    AddParameter(name, int(mask), type, int(m_firstValue), m_ordinal++);
    AppendValueRecords(reg, mask, type);
    return true;
}

// The 1 marks a parameter, where EmitConstant passes 0. Slots are appended without a gap, so
// m_firstValue and m_valueCount are enough for ParseParameterMetadata to find the records again.
void ShaderByteCodeParser::AppendValueRecords(uint32_t reg, uint32_t mask, int type)
{
    const bool matrix = type >= kMatrix2 && type <= kMatrix4;
    const Slots slots = matrix ? Slots::Matrix(reg, type - kMatrix2 + 2) : Slots::Masked(reg, mask, MaskBitCount(mask));
    for (int k = 0; k < slots.count; k++)
        AppendOp(ShaderOp::kValue, slots[k], 1);
    m_valueCount = uint32_t(slots.count);
}

void ShaderByteCodeParser::ParseParameterMetadata()
{
    static constexpr uint8_t kValueCounts[kBool4 + 1] = { 0, 1, 2, 3, 4, 4, 9, 16, 1, 2, 3, 4, 0, 1, 2, 3, 4 };

    const uint8_t type = ReadUInt8();
    const char* key = ReadCText();
    if (type == kText) {
        const char* text = ReadCText();
        if (key && text)
            AddParameterMetadataText(m_parameter, key, text);
        return;
    }
    if (type < kFloat || type > kBool4)
        return;

    const int count = kValueCounts[type];
    const bool isFloat = type <= kMatrix4;
    float floats[16] = {};
    int integers[4] = {};
    // The values are read before parameter and key are tested, because the position has to get
    // past them in either case.
    for (int k = 0; k < count; k++) {
        if (isFloat)
            floats[k] = ReadFloat();
        else
            integers[k] = int(SwapBytes16(ReadUInt16()));
    }
    if (!m_parameter || !key)
        return;
    const float* floatValues = isFloat ? floats : nullptr;
    const int* integerValues = isFloat ? nullptr : integers;
    // A default is reported twice, here without a key and below under its own name like other
    // metadata. It also goes as raw bits into c of the parameter's kValue records. Their number
    // limits the loop, since a mask may name fewer components than the type has values.
    if (!strcmp(key, "defaultValue")) {
        AddParameterMetadataValues(m_parameter, type, floatValues, integerValues, nullptr);
        for (uint32_t k = 0; k < uint32_t(count) && k < m_valueCount; k++)
            m_ops[m_firstValue + k].c = isFloat ? std::bit_cast<int>(floats[k]) : integers[k];
    }
    AddParameterMetadataValues(m_parameter, type, floatValues, integerValues, key);
}

bool ShaderByteCodeParser::ParseInput()
{
    const uint8_t input = ReadUInt8();
    const uint8_t channels = ReadUInt8();
    // Checked before the name, so a wrong channel count fails the shader even for an input without
    // one.
    if (channels < 1 || channels > 4)
        return false;
    if (const char* name = ReadCText())
        AddInput(name, input, channels);
    return true;
}

// ---- Instructions

bool ShaderByteCodeParser::ParseInstruction(const Instruction& in)
{
    if (!in.SizesFit())
        return false;
    // The table comes first. A matrix product with a dimension is kept out of it, because its
    // entry there is a plain copy, meant for operands that are no matrices.
    for (const GeneralRule& rule : kGeneralRules) {
        if (rule.opcode == in.opcode && !(in.opcode == kOpMatrixProduct && in.dimension))
            return EmitGeneral(in);
    }
    switch (in.opcode) {
    case 0:
        return true;
    case kOpSampleNearest:
    case kOpSampleBilinear:
        return EmitSample(in);
    case kOpConstant:
        return EmitConstant(in);
    case kOpSelect:
        return EmitSelect(in);
    case kOpIf:
    case kOpElse:
    case kOpEndIf:
        return EmitBranch(in);
    case kOpAllEqual:
    case kOpAnyDifferent:
    case kOpLess:
    case kOpLessEqual:
    case kOpEqual:
    case kOpNotEqual:
        return EmitComparison(in);
    default:
        // What remains up to kOpCross are matrix products and vector functions. Above it are the
        // bitwise operations, the conversions, any and all.
        return in.opcode <= kOpCross ? EmitMatrixOrVector(in) : EmitLogic(in);
    }
}

ShaderByteCodeParser::Slots ShaderByteCodeParser::CopyToScratch(const Slots& slots, int scratch)
{
    Slots copy;
    for (int k = 0; k < slots.count; k++) {
        Unary(ShaderOp::kCopy, scratch + k, slots[k]);
        copy.Add(scratch + k);
    }
    return copy;
}

// Components are handled one after the other, so a source is lost if an earlier step has written
// to its slot. For r0.xy = r0.yx the targets are 0, 1 and the sources 1, 0: writing slot 0 would
// destroy what the second step reads, so the sources are copied to scratch first. A source that
// equals its own target does no harm, and the first source needs no test, as nothing has been
// written before it.
ShaderByteCodeParser::Slots ShaderByteCodeParser::Detached(const Slots& d, const Slots& s, int scratch)
{
    for (int k = 1; k < s.count; k++) {
        for (int written = 0; written < k && written < d.count; written++) {
            if (d[written] == s[k])
                return CopyToScratch(s, scratch);
        }
    }
    return s;
}

bool ShaderByteCodeParser::EmitGeneral(const Instruction& in)
{
    const GeneralRule* rule = kGeneralRules;
    // Ends without a bounds check because ParseInstruction calls this just for opcodes it has
    // found in the table.
    while (rule->opcode != in.opcode)
        rule++;
    if (!FilesMatch(rule->files, in.IntegerTarget(), in.IntegerSource()))
        return false;
    // A matrix covers whole registers, so its mask has to be empty.
    if (in.dimension && (!rule->forMatrices || in.mask))
        return false;
    const Slots d = in.dimension ? Slots::Matrix(in.dst, in.dimension) : Slots::Masked(in.dst, in.mask, in.Bits());
    Slots s = in.dimension ? Slots::Matrix(in.src, in.dimension) : Slots::Selected(in.src, in.swizzle, in.Bits());
    s = Detached(d, s, kSourceCopy);
    for (int k = 0; k < d.count; k++)
        Unary(in.IntegerTarget() ? rule->integerCode : rule->floatCode, d[k], s[k]);
    return true;
}

bool ShaderByteCodeParser::EmitMatrixOrVector(const Instruction& in)
{
    const bool mixes = in.opcode == kOpMatrixTimesVector || in.opcode == kOpVectorTimesMatrix;
    // Without a dimension there is no matrix to multiply by. The instruction is accepted and emits
    // nothing.
    if (mixes && !in.dimension)
        return true;
    if (!in.BothFloat())
        return false;
    if (in.opcode == kOpMatrixProduct) {
        if (in.mask)
            return false;
        EmitMatrixProduct(in);
        return true;
    }
    if (mixes) {
        if (in.Bits() != in.dimension)
            return false;
        EmitMatrixTimesVector(in, in.opcode == kOpVectorTimesMatrix);
        return true;
    }
    if ((in.dimension && in.opcode != kOpNormalize) || (in.size < 2 && in.opcode != kOpDot)
        || (in.size != 3 && in.opcode == kOpCross))
        return false;

    // Counted by the size of the source, though the mask of a length has one bit; EmitLength uses
    // d[0] alone.
    const Slots d = Slots::Masked(in.dst, in.mask, in.size);
    Slots s = Slots::Selected(in.src, in.swizzle, in.size);
    // EmitCross finishes its results in scratch before it writes d, so it needs no copy. The
    // others write to d while sources are still to be read.
    if (in.opcode != kOpCross)
        s = Detached(d, s, kSourceCopy);
    switch (in.opcode) {
    case kOpNormalize:
        EmitNormalize(d, s);
        break;
    case kOpLength:
        EmitLength(d, s);
        break;
    case kOpDistance:
        EmitDistance(d, s);
        break;
    case kOpDot:
        EmitDot(d, s);
        break;
    default:
        EmitCross(d, s);
        break;
    }
    return true;
}

// d = s * d
void ShaderByteCodeParser::EmitMatrixProduct(const Instruction& in)
{
    const int m = in.dimension;
    for (int row = 0; row < m; row++) {
        for (int column = 0; column < m; column++) {
            // The sums are built in scratch, since elements of the target are factors for later
            // sums too. Products go to the slot after the sum, which is the place of an element
            // not yet calculated or one that holds no result.
            const int sum = MatrixElement(kScratch / 4, m, row, column);
            for (int k = 0; k < m; k++) {
                const int product = k ? sum + 1 : sum;
                Unary(ShaderOp::kCopy, product, MatrixElement(in.src, m, row, k));
                Unary(ShaderOp::kMultiply, product, MatrixElement(in.dst, m, k, column));
                if (k)
                    Unary(ShaderOp::kAdd, sum, product);
            }
        }
    }
    const Slots from = Slots::Matrix(kScratch / 4, m);
    const Slots to = Slots::Matrix(in.dst, m);
    for (int k = 0; k < to.count; k++)
        Unary(ShaderOp::kCopy, to[k], from[k]);
}

// The vector is read from d and the product written back to it. With the vector first, row and
// column of the matrix change places, which gives the product with the vector on the left.
void ShaderByteCodeParser::EmitMatrixTimesVector(const Instruction& in, bool vectorFirst)
{
    const int m = in.dimension;
    const Slots d = Slots::Masked(in.dst, in.mask, m);
    for (int row = 0; row < m; row++) {
        // Row r uses m slots from kScratch + r on. They overlap the places of later rows, which
        // are written afterwards, but not those of finished rows. For m = 4 the last row reaches
        // kScratch + 6.
        const int sum = kScratch + row;
        for (int k = 0; k < m; k++) {
            Unary(ShaderOp::kCopy, sum + k, MatrixElement(in.src, m, vectorFirst ? k : row, vectorFirst ? row : k));
            Unary(ShaderOp::kMultiply, sum + k, d[k]);
        }
        for (int k = 1; k < m; k++)
            Unary(ShaderOp::kAdd, sum, sum + k);
    }
    // d may change only now, because each row needs the whole vector.
    for (int row = 0; row < m; row++)
        Unary(ShaderOp::kCopy, d[row], kScratch + row);
}

// Scratch collects the sum of the squares and then its inverse root. For (3, 4) these are 25 and
// 0.2, which gives (0.6, 0.8).
void ShaderByteCodeParser::EmitNormalize(const Slots& d, const Slots& s)
{
    Unary(ShaderOp::kCopy, kScratch, s[0]);
    Unary(ShaderOp::kMultiply, kScratch, s[0]);
    for (int k = 1; k < s.count; k++) {
        Unary(ShaderOp::kCopy, kScratch + 1, s[k]);
        Unary(ShaderOp::kMultiply, kScratch + 1, s[k]);
        Unary(ShaderOp::kAdd, kScratch, kScratch + 1);
    }
    Unary(ShaderOp::kInverseSqrt, kScratch, kScratch);
    for (int k = 0; k < s.count; k++) {
        Unary(ShaderOp::kCopy, d[k], s[k]);
        Unary(ShaderOp::kMultiply, d[k], kScratch);
    }
}

// The sum grows in d[0]. If s[0] is that same slot, the copy changes nothing and the product is
// still its square; later sources have been detached by the caller.
void ShaderByteCodeParser::EmitLength(const Slots& d, const Slots& s)
{
    Unary(ShaderOp::kCopy, d[0], s[0]);
    Unary(ShaderOp::kMultiply, d[0], s[0]);
    for (int k = 1; k < s.count; k++) {
        Unary(ShaderOp::kCopy, kScratch, s[k]);
        Unary(ShaderOp::kMultiply, kScratch, s[k]);
        Unary(ShaderOp::kAdd, d[0], kScratch);
    }
    Unary(ShaderOp::kSqrt, d[0], d[0]);
}

// d is the first point and d[0] the target. From the second component on the difference is squared
// in scratch, so the rest of d is kept. For (1, 2) and (4, 6) the sum is 9 + 16 and the result 5.
void ShaderByteCodeParser::EmitDistance(const Slots& d, const Slots& s)
{
    Unary(ShaderOp::kSubtract, d[0], s[0]);
    Unary(ShaderOp::kMultiply, d[0], d[0]);
    for (int k = 1; k < s.count; k++) {
        Unary(ShaderOp::kCopy, kScratch, d[k]);
        Unary(ShaderOp::kSubtract, kScratch, s[k]);
        Unary(ShaderOp::kMultiply, kScratch, kScratch);
        Unary(ShaderOp::kAdd, d[0], kScratch);
    }
    Unary(ShaderOp::kSqrt, d[0], d[0]);
}

// The first product replaces d[0] and the others are added from scratch. For (1, 2) and (3, 4)
// that is 3, then 3 + 8 = 11.
void ShaderByteCodeParser::EmitDot(const Slots& d, const Slots& s)
{
    Unary(ShaderOp::kMultiply, d[0], s[0]);
    for (int k = 1; k < s.count; k++) {
        Unary(ShaderOp::kCopy, kScratch, d[k]);
        Unary(ShaderOp::kMultiply, kScratch, s[k]);
        Unary(ShaderOp::kAdd, d[0], kScratch);
    }
}

void ShaderByteCodeParser::EmitCross(const Slots& d, const Slots& s)
{
    // Component k is d[next] * s[last] - d[last] * s[next], so the first is d.y * s.z - d.z * s.y.
    // The second product borrows the place of the following result, which is calculated later; the
    // last one reaches kScratch + 12.
    for (int k = 0; k < 3; k++) {
        const int result = kScratch + 4 * k;
        const int next = (k + 1) % 3;
        const int last = (k + 2) % 3;
        Unary(ShaderOp::kCopy, result, d[next]);
        Unary(ShaderOp::kMultiply, result, s[last]);
        Unary(ShaderOp::kCopy, result + 4, d[last]);
        Unary(ShaderOp::kMultiply, result + 4, s[next]);
        Unary(ShaderOp::kSubtract, result, result + 4);
    }
    for (int k = 0; k < 3; k++)
        Unary(ShaderOp::kCopy, d[k], kScratch + 4 * k);
}

// Neither operand is a target: the results go to integer register 0, one for each component.
// All-equal and any-different give a single result in its first component and accept matrices as
// well.
bool ShaderByteCodeParser::EmitComparison(const Instruction& in)
{
    const bool toOneResult = in.opcode == kOpAllEqual || in.opcode == kOpAnyDifferent;
    if (!in.SameFile() || (in.dimension && !toOneResult))
        return false;
    Slots d = in.dimension ? Slots::Matrix(in.dst, in.dimension) : Slots::Masked(in.dst, in.mask, in.Bits());
    Slots s = in.dimension ? Slots::Matrix(in.src, in.dimension) : Slots::Selected(in.src, in.swizzle, in.Bits());
    // If an operand is integer register 0 itself, the first result would overwrite components
    // still to be compared, so both are moved away. The copies lie 16 slots apart and can't
    // overlap.
    if (in.dst == kIntegerFile || in.src == kIntegerFile) { // the results go there
        d = CopyToScratch(d, kSourceCopy);
        s = CopyToScratch(s, kSourceCopy + 16);
    }

    const bool integer = in.IntegerTarget();
    uint8_t code = 0;
    switch (in.opcode) {
    case kOpLess:
        code = integer ? ShaderOp::kIntLessThan : ShaderOp::kLessThan;
        break;
    case kOpLessEqual:
        code = integer ? ShaderOp::kIntLessThanEqual : ShaderOp::kLessThanEqual;
        break;
    case kOpAllEqual:
    case kOpEqual:
        code = integer ? ShaderOp::kIntEqual : ShaderOp::kEqual;
        break;
    default:
        code = integer ? ShaderOp::kIntNotEqual : ShaderOp::kNotEqual;
        break;
    }
    for (int k = 0; k < d.count; k++) {
        // For a single result, scratch takes the comparison of each component. The first is copied
        // over the old content of the result slot, and the later ones are joined to it with and or
        // with or.
        const int result = toOneResult ? kScratch : kCompareResult + k;
        Unary(ShaderOp::kCopy, result, d[k]);
        Unary(code, result, s[k]);
        if (toOneResult && k == 0)
            Unary(ShaderOp::kCopy, kCompareResult, kScratch);
        else if (toOneResult)
            Unary(in.opcode == kOpAllEqual ? ShaderOp::kAnd : ShaderOp::kOr, kCompareResult, kScratch);
    }
    return true;
}

bool ShaderByteCodeParser::EmitLogic(const Instruction& in)
{
    static constexpr uint8_t kBitwise[] = { ShaderOp::kNot, ShaderOp::kAnd, ShaderOp::kOr, ShaderOp::kXor };

    const int bits = in.Bits();
    // An empty mask still gives one slot, because any and all use d[0] and s[0] without looking at
    // the count.
    const Slots d = Slots::Masked(in.dst, in.mask, bits ? bits : 1);
    Slots s = Slots::Selected(in.src, in.swizzle, bits ? bits : 1);
    if (in.opcode <= kOpXor) {
        if (!in.BothInteger() || in.size != 1)
            return false;
        Unary(kBitwise[in.opcode - kOpNot], d[0], s[0]);
        return true;
    }
    if (in.opcode == kOpFloatToBool || in.opcode == kOpIntToBool) {
        if (in.IntegerTarget() || !in.IntegerSource())
            return false;
        // A slot xored with itself is 0 whatever it held, so the comparison then asks whether the
        // source differs from 0. Target and source are in different files, so clearing d can't
        // destroy s.
        for (int k = 0; k < bits; k++) {
            Unary(ShaderOp::kXor, d[k], d[k]);
            Unary(in.opcode == kOpFloatToBool ? ShaderOp::kNotEqual : ShaderOp::kIntNotEqual, d[k], s[k]);
        }
        return true;
    }
    if (!in.BothInteger())
        return false;
    s = Detached(d, s, kSourceCopy);
    // Starts with the first component and joins the others to it. A bitwise and would not do for
    // all: 1 and 2 are both non-zero, but 1 & 2 is 0.
    Unary(ShaderOp::kCopy, d[0], s[0]);
    for (int k = 1; k < bits; k++)
        Unary(in.opcode == kOpAny ? ShaderOp::kOr : ShaderOp::kClearIfZero, d[0], s[k]);
    return true;
}

bool ShaderByteCodeParser::EmitSample(const Instruction& in)
{
    if (in.IntegerTarget() || in.texture > kMaxTexture)
        return false;
    const Slots s = Slots::Selected(in.src, in.swizzle, 2);
    // dst is the first slot of the register whatever the mask, which is stored separately.
    // CompactRegisters therefore marks four slots for a sample.
    ShaderOp& op = AppendOp(ShaderOp::kSample, int(in.dst) * 4, s[0], s[1]);
    op.flag = in.opcode == kOpSampleBilinear;
    op.mask = in.mask;
    op.input = in.texture + 1;
    // The highest texture number plus one, so textures 0 and 2 alone give 3.
    if (m_textureCount <= in.texture)
        m_textureCount = in.texture + 1;
    return true;
}

// Equal values share a slot. Floats compare as floats, so -0.0 finds 0.0 and a NaN nothing.
bool ShaderByteCodeParser::EmitConstant(const Instruction& in)
{
    // Keeps the slots of constants below kScratch. At the limit, even a value that has a slot
    // already is refused.
    if (m_constantCount >= kMaxConstants)
        return false;
    const bool integer = in.IntegerTarget();
    const uint32_t bits = integer ? SwapBytes16(in.value >> 16) : in.value;
    // 0.0 and -0.0 differ in the sign bit alone, so both get the key 0. Integers are looked up by
    // their exact bits.
    const auto floatKey = [](uint32_t value) { return value == 0x80000000 ? 0 : value; };
    const bool isNaN = (bits & 0x7fffffff) > 0x7f800000;

    const auto& known = integer ? m_integerConstants : m_floatConstants;
    const auto found = isNaN ? known.end() : known.find(integer ? bits : floatKey(bits));
    int slot = 0;
    if (found != known.end()) {
        slot = found->second;
    } else {
        slot = kConstantSlots + 4 * m_constantCount++;
        // A slot holds raw bits, so float and integer constants can share it and a new value is
        // entered in both tables. emplace keeps an existing entry, so the slot found first stays
        // in use. A NaN is entered by its bits in the integer table alone.
        AppendOp(ShaderOp::kValue, slot, 0, 0, int(bits));
        m_integerConstants.emplace(bits, slot);
        if (!isNaN)
            m_floatConstants.emplace(floatKey(bits), slot);
    }
    for (int k = 0; k < in.Bits(); k++)
        Unary(ShaderOp::kCopy, int(in.dst) * 4 + MaskBitIndex(k, in.mask), slot);
    return true;
}

// A select is four words long. The last two describe the values for true and false, with register,
// swizzle and size at the same bits in both, and the sizes must agree.
bool ShaderByteCodeParser::EmitSelect(const Instruction& in)
{
    const uint32_t second = ReadUInt32();
    const uint32_t third = ReadUInt32();
    const uint32_t whenTrue = SwapBytes16(second >> 16);
    const uint32_t whenFalse = SwapBytes16(third >> 16);
    const int size = int(second >> 6 & 3) + 1;
    if (!in.IntegerSource() || in.dimension || int(third >> 6 & 3) + 1 != size)
        return false;
    // The exclusive or leaves the file bit set where two registers are in different files. Target
    // and values must share one file, while the condition is an integer register.
    if (((in.dst ^ whenTrue) | (in.dst ^ whenFalse)) & kIntegerFile)
        return false;

    const Slots d = Slots::Masked(in.dst, in.mask, size);
    // A condition of one component has zeros in the rest of its swizzle, and the or spreads the
    // first selector over them: y alone gives 1 | 1, 1 | 0, 1 | 0. A swizzle that begins with x
    // stays as it is.
    Slots condition;
    for (int k = 0; k < size; k++)
        condition.Add(int(in.src) * 4 + (Selector(in.swizzle, k) | Selector(in.swizzle, 0)));
    // Condition and values may each need a copy at once, so their scratch places are four slots
    // apart, enough for the largest size.
    condition = Detached(d, condition, kSourceCopy);
    const Slots b = Detached(d, Slots::Selected(whenTrue, second >> 8, size), kSourceCopy + 4);
    const Slots c = Detached(d, Slots::Selected(whenFalse, third >> 8, size), kSourceCopy + 8);
    for (int k = 0; k < size; k++)
        AppendOp(ShaderOp::kSelect, d[k], condition[k], b[k], c[k]);
    return true;
}

bool ShaderByteCodeParser::EmitBranch(const Instruction& in)
{
    if (in.opcode == kOpIf) {
        if (!in.IntegerSource())
            return false;
        if (!m_firstIf)
            m_firstIf = uint32_t(m_ops.size());
        const int condition = int(in.src) * 4 + Selector(in.swizzle, 0);
        // The condition's slot stands in dst and in b, both of which CompactRegisters renumbers. a
        // is left free for the depth that Finish enters.
        AppendOp(ShaderOp::kIf, condition, 0, condition);
        // One entry for each open if, 0 until its else has come. A second else is refused by that
        // entry, and the number of entries is the current depth.
        m_elseSeen.push_back(0);
        if (m_maxIfDepth < m_elseSeen.size())
            m_maxIfDepth = uint32_t(m_elseSeen.size());
        return true;
    }
    if (m_elseSeen.empty())
        return false;
    if (in.opcode == kOpElse) {
        if (m_elseSeen.back())
            return false;
        m_elseSeen.back() = 1;
        AppendOp(ShaderOp::kElse);
        return true;
    }
    m_elseSeen.pop_back();
    AppendOp(ShaderOp::kEndIf);
    return true;
}

// ---- Registers

// Gives the slots in use dense numbers, in their old order: the four components of a
// sampled or written register stay neighbours.
uint32_t ShaderByteCodeParser::CompactRegisters()
{
    // Visits the fields that hold slots. Others hold counts, flags or raw bits, such as the value
    // in c of a kValue, and renumbering would corrupt them. An operation with a new use of its
    // fields has to be added here.
    const auto forEachField = [](ShaderOp& op, auto visit) {
        if (op.code == ShaderOp::kHeader || op.code == ShaderOp::kEnd || op.code == ShaderOp::kElse
            || op.code == ShaderOp::kEndIf)
            return;
        visit(op.dst);
        if (op.code <= ShaderOp::kClearIfZero || op.code == ShaderOp::kSample || op.code == ShaderOp::kSelect) {
            visit(op.a);
            visit(op.b);
        }
        if (op.code == ShaderOp::kSelect)
            visit(op.c);
        if (op.code == ShaderOp::kIf)
            visit(op.b);
    };

    RegisterSet used;
    for (ShaderOp& op : m_ops) {
        forEachField(op, [&](int32_t slot) { used.Mark(uint32_t(slot)); });
        // Sample and output name the first slot of a register but concern all four. Marking the
        // other three gives the whole register consecutive numbers, even if no other operation
        // uses them.
        if (op.code == ShaderOp::kSample || op.code == ShaderOp::kOutput) {
            for (int k = 1; k < 4; k++)
                used.Mark(uint32_t(op.dst + k));
        }
    }
    const uint32_t count = used.Number();
    // A second pass, because a slot's number depends on how many used slots come before it and is
    // settled only when the marking is complete.
    for (ShaderOp& op : m_ops) {
        forEachField(op, [&](int32_t& slot) {
            uint32_t number = uint32_t(slot);
            slot = int32_t(used.Lookup(&number));
        });
    }
    return count;
}
