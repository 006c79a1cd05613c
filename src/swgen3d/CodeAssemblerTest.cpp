#include "swgen3d/CodeAssembler.h"

#include "swgen3d/ConstantPool.h"
#include "swgen3d/GeneratedCode.h"
#include "tools/testkit/Disassemble.h"
#include "tools/testkit/HeapTest.h"

#include <map>
#include <regex>

namespace {

// A routine of one's own.
template <class Result, class... Arguments> class TestRoutine {
public:
    template <class Write> explicit TestRoutine(Write write)
    {
        CodeAssembler assembler;
        assembler.BeginRoutine();
        write(assembler);
        assembler.EndRoutine();
        m_code = assembler.TakeCode();
        EXPECT_EQ(assembler.TakeCode(), m_code);
    }
    ~TestRoutine() { FreeGeneratedCode(m_code); }
    Result operator()(Arguments... arguments) const
    {
        return reinterpret_cast<Result (*)(Arguments...)>(m_code)(arguments...);
    }
    std::vector<std::string> Text() const { return Disassemble(static_cast<const uint8_t*>(m_code), 400); }

private:
    void* m_code;
};

class CodeAssemblers : public HeapTest { };

// An operand of a form, and what a disassembler calls it.
std::pair<AsmOperand, std::string> SampleOperand(uint32_t kind, int position)
{
    const int reg = position + 1;
    const std::string number = std::to_string(reg);
    static const std::map<uint32_t, std::vector<std::string>> general
        = { { kReg8, { "", "cl", "dl", "bl" } }, { kReg16, { "", "cx", "dx", "bx" } },
              { kReg32, { "", "ecx", "edx", "ebx" } }, { kReg64, { "", "rcx", "rdx", "rbx" } } };
    for (const auto& [family, names] : general) {
        if ((kind & family) == family)
            return { { OperandKind(family), reg }, names[size_t(reg)] };
    }
    if (kind == kAx)
        return { { kAx, 0 }, "ax" };
    if (kind == kSt0)
        return { { kSt0, 0 }, "st" };
    if (kind == kFpu)
        return { { kFpu, reg }, "st(" + number + ")" };
    if ((kind & kMmx) == kMmx)
        return { { kMmx, reg }, "mm" + number };
    if ((kind & kXmm) == kXmm)
        return { { kXmm, reg }, "xmm" + number };
    if (LiesWithin(kind, kMem))
        return { { OperandKind(kind), X86Address { 5, 8 } }, "[rbp+0x8]" };
    return { AsmOperand(5), "0x5" };
}

} // namespace

TEST_F(CodeAssemblers, EveryFormIsWhatADisassemblerReads)
{
    // One code may have several names.
    static const std::map<std::string, std::string> aliases = { { "cmovc", "cmovb" }, { "cmovna", "cmovbe" },
        { "cmovnae", "cmovb" }, { "cmovnb", "cmovae" }, { "cmovnbe", "cmova" }, { "cmovnc", "cmovae" },
        { "cmovng", "cmovle" }, { "cmovnge", "cmovl" }, { "cmovnl", "cmovge" }, { "cmovnle", "cmovg" },
        { "cmovnz", "cmovne" }, { "cmovpe", "cmovp" }, { "cmovpo", "cmovnp" }, { "cmovz", "cmove" }, { "jc", "jb" },
        { "jna", "jbe" }, { "jnae", "jb" }, { "jnb", "jae" }, { "jnbe", "ja" }, { "jnc", "jae" }, { "jng", "jle" },
        { "jnge", "jl" }, { "jnl", "jge" }, { "jnle", "jg" }, { "jnz", "jne" }, { "jz", "je" }, { "and_", "and" },
        { "or_", "or" }, { "xor_", "xor" }, { "not_", "not" }, { "cmpps", "cmpnltps" }, { "cmpss", "cmpnltss" } };
    // Between 64-bit registers and the others a move is named by its width.
    static const std::map<std::string, std::string> texts = { { "movd mm1,rdx", "movq mm1,rdx" },
        { "movd rcx,mm2", "movq rcx,mm2" }, { "movd xmm1,rdx", "movq xmm1,rdx" }, { "movd rcx,xmm2", "movq rcx,xmm2" },
        { "pinsrw mm1,dx,0x5", "pinsrw mm1,edx,0x5" }, { "pop ecx", "pop rcx" }, { "push ecx", "push rcx" },
        { "pop rcx", "rex.W pop rcx" }, { "push rcx", "rex.W push rcx" }, { "movhps xmm1,xmm2", "movlhps xmm1,xmm2" } };
    struct Form {
        const char* name;
        const InstructionForm* form;
    };
    std::vector<Form> forms;
#define ADD_FORMS(NAME, ...)                                                                                           \
    for (const InstructionForm& form : asm_forms::NAME)                                                                \
        forms.push_back({ #NAME, &form });
    ASSEMBLER_INSTRUCTIONS(ADD_FORMS)
#undef ADD_FORMS
    ASSERT_EQ(forms.size(), 397u);

    struct Encoder : InstructionAssembler {
        using InstructionAssembler::EncodePlain;
    } assembler;
    std::vector<std::string> expected;
    for (const Form& entry : forms) {
        if (entry.form->shape == InstructionForm::kAlign)
            continue;
        std::string text = aliases.contains(entry.name) ? aliases.at(entry.name) : entry.name;
        AsmOperand operands[3];
        for (int i = 0; i < 3; i++) {
            if (entry.form->operands[i] == kNone)
                continue;
            const auto [operand, name] = SampleOperand(entry.form->operands[i], i);
            operands[i] = operand;
            text += (i ? "," : " ") + name;
        }
        expected.push_back(text);
        assembler.EncodePlain(*entry.form, operands[0], operands[1], operands[2]);
    }
    const auto* const code = static_cast<const uint8_t*>(assembler.TakeCode());
    std::vector<std::string> lines = Disassemble(code, 4000);
    ASSERT_GE(lines.size(), expected.size());
    for (size_t i = 0; i < expected.size(); i++) {
        std::string line = std::regex_replace(lines[i], std::regex("[A-Z]+ PTR |BYTE |ds:|(?:mov)abs"), "");
        if (line.starts_with(" rcx"))
            line.insert(0, "mov"); // with 8 bytes of number
        // What doesn't fit the comparison of words: distances, the second operand left out, another name.
        if (expected[i][0] == 'j' || expected[i].starts_with("call")) {
            EXPECT_EQ(line.substr(0, line.find(' ')), expected[i].substr(0, expected[i].find(' ')));
            continue;
        }
        if (expected[i].starts_with("f")) {
            EXPECT_EQ(line.substr(0, line.find(' ')), expected[i].substr(0, expected[i].find(' ')));
            continue;
        }
        if (expected[i].starts_with("cmpnlt"))
            expected[i] = expected[i].substr(0, expected[i].find(",0x5"));
        if (expected[i].starts_with("imul") && expected[i].ends_with("0x5"))
            expected[i].insert(expected[i].find(','), expected[i].substr(4, 4).replace(0, 1, ","));
        EXPECT_EQ(line, texts.contains(expected[i]) ? texts.at(expected[i]) : expected[i]);
    }
    FreeGeneratedCode(const_cast<uint8_t*>(code));
}

TEST_F(CodeAssemblers, KeepMoreVariablesThanThereAreRegisters)
{
    constexpr int kCount = 40;
    const TestRoutine<int, int, int, int, int> sum([](CodeAssembler& a) {
        std::vector<std::unique_ptr<AsmInt>> numbers;
        for (int i = 0; i < kCount; i++) {
            numbers.push_back(std::make_unique<AsmInt>(&a));
            a.mov(*numbers.back(), a.Argument(i % 4));
            a.add(*numbers.back(), i);
        }
        AsmInt total(&a);
        a.mov(total, 0);
        for (auto& number : numbers)
            a.add(total, *number);
        a.mov(Reg32(0), total);
    });
    EXPECT_EQ(sum(1, 20, 300, 4000), 4321 * kCount / 4 + kCount * (kCount - 1) / 2);
}

TEST_F(CodeAssemblers, LeaveOutMovesThatNobodyNeeds)
{
    const TestRoutine<void> routine([](CodeAssembler& a) {
        AsmFloats source(&a);
        AsmFloats result(&a);
        a.mulps(source, LanesOf<BitsOf(2.0f)>());
        a.movaps(result, source);
        source.Free(); // so the result may have its register
        a.addps(result, LanesOf<BitsOf(1.0f)>());
        a.movaps(result, result);
        a.pshufd(result, result, 0x1b);
    });
    int moves = 0;
    for (const std::string& line : routine.Text())
        moves += line.starts_with("movaps");
    EXPECT_EQ(moves, 0);
}

TEST_F(CodeAssemblers, FindTheSameRegistersAtEveryLabel)
{
    // Sums up those of the numbers from the first argument down to 1 that are above the second.
    const TestRoutine<int, int, int> sum([](CodeAssembler& a) {
        AsmInt total(&a);
        AsmInt number(&a);
        a.mov(total, 0);
        a.mov(number, a.Argument(0));
        RegisterSnapshot loop(&a);
        a.SaveRegisters(loop);
        a.DefineLabel("again");
        a.Hold(a.Argument(1));
        a.Hold(number);
        {
            RegisterSnapshot skip(&a);
            a.SaveRegisters(skip);
            a.cmp(number, a.Argument(1));
            a.jle(AsmLabel { "next" });
            // Enough to drive everything else out of the registers.
            std::vector<std::unique_ptr<AsmInt>> others;
            for (int i = 0; i < 20; i++) {
                others.push_back(std::make_unique<AsmInt>(&a));
                a.mov(*others.back(), i);
            }
            a.add(total, number);
            a.add(total, *others[0]);
            a.RestoreRegisters(skip);
            a.DefineLabel("next");
        }
        a.sub(number, 1);
        a.cmp(number, 0);
        a.RestoreRegisters(loop);
        a.jg(AsmLabel { "again" });
        a.mov(Reg32(0), total);
    });
    EXPECT_EQ(sum(10, 7), 8 + 9 + 10);
    EXPECT_EQ(sum(10, 10), 0);
    EXPECT_EQ(sum(3, -5), 6);
}

TEST_F(CodeAssemblers, JumpToTheNextLabelOfAName)
{
    const TestRoutine<int> routine([](CodeAssembler& a) {
        a.mov(Reg32(0), 1);
        a.DefineLabel("here");
        a.jmp(AsmLabel { "here" });
        a.mov(Reg32(0), 2);
        a.DefineLabel("here");
    });
    EXPECT_EQ(routine(), 1);
}

TEST_F(CodeAssemblers, TransposeAndWidenWords)
{
    alignas(16) static uint16_t rows[4][4];
    alignas(16) static float floats[4];
    for (int i = 0; i < 16; i++)
        rows[i / 4][i % 4] = uint16_t(i + 1);
    static const uint16_t words[] = { 0, 1, 255, 0xffff };
    const TestRoutine<void> routine([](CodeAssembler& a) {
        AsmWords values[4];
        for (int i = 0; i < 4; i++) {
            values[i].SetAssembler(&a);
            a.movq(values[i], Mem64(rows[i]));
        }
        a.TransposeWords4(values[0], values[1], values[2], values[3]);
        for (int i = 0; i < 4; i++)
            a.movq(Mem64(rows[i]), values[i]);
        AsmFloats result(&a);
        a.movq(values[0], Mem64(words));
        a.WordsToFloats(result, values[0]);
        a.movaps(Mem128(floats), result);
        a.emms();
    });
    routine();
    for (int i = 0; i < 16; i++)
        EXPECT_EQ(rows[i % 4][i / 4], i + 1);
    EXPECT_THAT(floats, testing::ElementsAre(0, 65537, 16711935, -1));
}
