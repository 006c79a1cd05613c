#include "jit/X86Code.h"

#include "tools/testkit/Disassemble.h"
#include "tools/testkit/HeapTest.h"

#include <functional>

using Code = X86Code;

namespace {

class X86Codes : public HeapTest {
protected:
    CodeBlockAllocator allocator;
};

constexpr int8_t kNone = X86Address::kNone;

// What an instruction only finds isn't overwritten: the compiler refuses it.
template <class Register>
concept TakesResults = requires(Code& code, Register reg)
{
    code.put(Code::kMove, reg, RAX);
}
|| requires(Code& code, Register reg)
{
    code.put(Code::kMove, reg, X86Address());
}
|| requires(Code& code, Register reg)
{
    code.put(Code::kNegate, reg);
}
|| requires(Code& code, Register reg)
{
    code.putConst(Code::kAddConst, reg, 1);
}
|| requires(Code& code, Register reg)
{
    code.shiftConst(Code::kShiftLeft, reg, 1);
}
|| requires(Code& code, Register reg)
{
    code.loadConst(reg, 1);
};
static_assert(TakesResults<WritableRegister> && !TakesResults<ReadableRegister> && !TakesResults<int>);

} // namespace

TEST_F(X86Codes, AreWhatADisassemblerReads)
{
    const struct {
        std::function<void(Code&)> write;
        const char* text;
    } cases[] = {
        { [](Code& c) { c.put(Code::kMove, RAX, R15); }, "mov eax,r15d" },
        { [](Code& c) { c.put(Code::kAdd, R12, RBX); }, "add r12d,ebx" },
        { [](Code& c) { c.put(Code::kMultiply, RSI, R8); }, "imul esi,r8d" },
        { [](Code& c) { c.put(Code::kNegate, R9); }, "neg r9d" },
        { [](Code& c) { c.put(Code::kDivide, RCX); }, "idiv ecx" },
        { [](Code& c) { c.put(Code::kShiftRightSigned, RDI); }, "sar edi,cl" },
        { [](Code& c) { c.shiftConst(Code::kShiftLeft, R13, 31); }, "shl r13d,0x1f" },
        { [](Code& c) { c.signToEdx(); }, "cdq" },

        // Bytes of registers: SIL and DIL, never DH and BH
        { [](Code& c) { c.setIf(X86Condition::NotEqual, RSI); }, "setne sil" },
        { [](Code& c) { c.setIf(X86Condition::Ordered, R12); }, "setnp r12b" },
        { [](Code& c) { c.setIf(X86Condition::Equal, RBX); }, "sete bl" },
        { [](Code& c) { c.put(Code::kAndByte, RAX, RDI); }, "and al,dil" },
        { [](Code& c) { c.put(Code::kWidenByte, RSI, RSI); }, "movzx esi,sil" },
        { [](Code& c) {
             c.put(Code::kStore8, RDI, { RBX, 1 });
         },
            "mov BYTE PTR [ebx+0x1],dil" },
        { [](Code& c) { c.moveIf(X86Condition::LessOrEqual, RAX, R8); }, "cmovle eax,r8d" },

        // Addresses: each base that is an exception, the ends of the short offsets, no base at all
        { [](Code& c) {
             c.put(Code::kMove, RAX, { RCX, 0 });
         },
            "mov eax,DWORD PTR [ecx]" },
        { [](Code& c) {
             c.put(Code::kMove, RAX, { RBP, 0 });
         },
            "mov eax,DWORD PTR [rbp+0x0]" },
        { [](Code& c) {
             c.put(Code::kMove, RAX, { RSP, 8 });
         },
            "mov eax,DWORD PTR [rsp+0x8]" },
        { [](Code& c) {
             c.put(Code::kMove, RAX, { R12, 0 });
         },
            "mov eax,DWORD PTR [r12d]" },
        { [](Code& c) {
             c.put(Code::kMove, RAX, { R13, 0 });
         },
            "mov eax,DWORD PTR [r13d+0x0]" },
        { [](Code& c) {
             c.put(Code::kMove, RAX, { RDX, -128 });
         },
            "mov eax,DWORD PTR [edx-0x80]" },
        { [](Code& c) {
             c.put(Code::kMove, RAX, { RDX, 128 });
         },
            "mov eax,DWORD PTR [edx+0x80]" },
        { [](Code& c) {
             c.put(Code::kMove, RAX, { kNone, 0x12345678 });
         },
            "mov eax,DWORD PTR [eiz*1+0x12345678]" },
        { [](Code& c) {
             c.put(Code::kMove, RAX, { kNone, 0x1000, R12, 2 });
         },
            "mov eax,DWORD PTR [r12d*4+0x1000]" },
        { [](Code& c) {
             c.put(Code::kMove, R9, { R13, 0, R14, 3 });
         },
            "mov r9d,DWORD PTR [r13d+r14d*8+0x0]" },
        { [](Code& c) {
             c.put(Code::kAddress, RAX, { RCX, 4, kNone, 0, true });
         },
            "lea eax,[rcx+0x4]" },
        { [](Code& c) {
             c.put(Code::kWideAddress, RSP, { RBP, -40 });
         },
            "lea rsp,[rbp-0x28]" },

        { [](Code& c) {
             c.put(Code::kLoadS8, RAX, { RCX, 0 });
         },
            "movsx eax,BYTE PTR [ecx]" },
        { [](Code& c) {
             c.put(Code::kLoadU16, RAX, { RCX, 0 });
         },
            "movzx eax,WORD PTR [ecx]" },
        { [](Code& c) {
             c.put(Code::kStore16, R8, { RCX, 0 });
         },
            "mov WORD PTR [ecx],r8w" },
        { [](Code& c) {
             c.put(Code::kStore64, RDX, { RSP, 0 });
         },
            "mov QWORD PTR [rsp],rdx" },
        { [](Code& c) {
             c.storeConst(Code::kStoreConst8, { RCX, 0 }, -1);
         },
            "mov BYTE PTR [ecx],0xff" },
        { [](Code& c) {
             c.storeConst(Code::kStoreConst16, { RCX, 0 }, 258);
         },
            "mov WORD PTR [ecx],0x102" },
        { [](Code& c) {
             c.storeConst(Code::kStoreConst32, { kNone, 64 }, 1);
         },
            "mov DWORD PTR [eiz*1+0x40],0x1" },

        { [](Code& c) { c.putConst(Code::kAddConst, RAX, 127); }, "add eax,0x7f" },
        { [](Code& c) { c.putConst(Code::kAndConst, RAX, 128); }, "and eax,0x80" },
        { [](Code& c) { c.compareConst(R12, 1000); }, "cmp r12d,0x3e8" },
        { [](Code& c) { c.putConst(Code::kSubConst, RSP, 256, true); }, "sub rsp,0x100" },
        { [](Code& c) { c.loadConst(R15, 5); }, "mov r15d,0x5" },
        { [](Code& c) { c.push(R12); }, "push r12" },
        { [](Code& c) { c.pop(RBX); }, "pop rbx" },
        { [](Code& c) { c.put(Code::kCall, RAX); }, "call rax" },
        { [](Code& c) { c.put(Code::kJump, R8); }, "jmp r8" },

        { [](Code& c) { c.put(Code::kMoveDouble, XMM9, XMM0); }, "movaps xmm9,xmm0" },
        { [](Code& c) {
             c.put(Code::kLoadDouble, XMM8, { R8, 8 });
         },
            "movq xmm8,QWORD PTR [r8d+0x8]" },
        { [](Code& c) {
             c.put(Code::kStoreDouble, XMM1, { RBP, -48 });
         },
            "movq QWORD PTR [rbp-0x30],xmm1" },
        { [](Code& c) {
             c.put(Code::kLoadFloat, XMM0, { RAX, 0 });
         },
            "movss xmm0,DWORD PTR [eax]" },
        { [](Code& c) {
             c.put(Code::kStoreFloat, XMM0, { RAX, 0 });
         },
            "movss DWORD PTR [eax],xmm0" },
        { [](Code& c) {
             c.put(Code::kXorDouble, XMM0, { kNone, 32 });
         },
            "xorpd xmm0,XMMWORD PTR [eiz*1+0x20]" },
        { [](Code& c) { c.put(Code::kDivDouble, XMM2, XMM15); }, "divsd xmm2,xmm15" },
        { [](Code& c) { c.put(Code::kCompareDouble, XMM0, XMM1); }, "ucomisd xmm0,xmm1" },
        { [](Code& c) { c.put(Code::kIntToDouble, XMM0, RDI); }, "cvtsi2sd xmm0,edi" },
        { [](Code& c) { c.put(Code::kWideIntToDouble, XMM0, RDI); }, "cvtsi2sd xmm0,rdi" },
        { [](Code& c) { c.put(Code::kDoubleToInt, R10, XMM3); }, "cvttsd2si r10d,xmm3" },
        { [](Code& c) { c.put(Code::kDoubleToFloat, XMM0, XMM0); }, "cvtsd2ss xmm0,xmm0" },
        { [](Code& c) { c.put(Code::kFloatToDouble, XMM0, XMM0); }, "cvtss2sd xmm0,xmm0" },
    };
    std::vector<std::string> expected;
    Code code(&allocator);
    code.open();
    const uint8_t* const end = code.position();
    for (const auto& c : cases) {
        c.write(code);
        expected.insert(expected.begin(), c.text);
    }
    const std::vector<std::string> lines = Disassemble(code.position(), size_t(end - code.position()));
    ASSERT_EQ(lines.size(), expected.size());
    for (size_t i = 0; i < lines.size(); i++)
        EXPECT_EQ(lines[i], expected[i]);
}

TEST_F(X86Codes, JumpTheShortWayWhereItReaches)
{
    Code code(&allocator);
    code.open();
    const uint8_t* const target = code.position();
    const auto sizeOf = [&code](auto write) {
        const uint8_t* const before = code.position();
        write();
        return int(before - code.position());
    };
    for (int i = 0; i < 127; i++)
        code.byteFill(0x90);
    EXPECT_EQ(sizeOf([&] { code.jump(code.position() + 127); }), 2);
    EXPECT_EQ(sizeOf([&] { code.jump(code.position() + 128); }), 5);
    EXPECT_EQ(sizeOf([&] { code.jumpIf(X86Condition::Less, code.position() + 127); }), 2);
    EXPECT_EQ(sizeOf([&] { code.jumpIf(X86Condition::Less, code.position() + 128); }), 6);
    const uint8_t* const jumps[] = { code.jump(nullptr), code.jumpIf(X86Condition::Equal, nullptr) };
    for (const uint8_t* const jump : jumps) {
        Code::patch(jump, target);
        const int size = *jump == 0xe9 ? 5 : 6;
        int32_t distance;
        memcpy(&distance, jump + size - 4, 4);
        EXPECT_EQ(jump + size + distance, target);
    }
}

// Code that fills many chunks runs from one to the next, whatever their sizes.
TEST_F(X86Codes, GoOnInAnotherChunk)
{
    std::vector<CodeChunk*> holes;
    for (int i = 0; i < 40; i++) {
        CodeChunk* const chunk = allocator.takeChunk();
        allocator.commitChunk(chunk, chunk->end - (i % 2 ? 500 : 40 + i));
        holes.push_back(chunk);
    }
    for (int i = 0; i < 40; i += 2)
        allocator.freeChunk(holes[i]);

    Code code(&allocator);
    code.open();
    code.ret();
    for (int i = 0; i < 20000; i++)
        code.putConst(Code::kAddConst, RAX, 3);
    code.loadConst(RAX, 0);
    const auto function = reinterpret_cast<int (*)()>(uintptr_t(code.position()));
    code.publish();
    EXPECT_EQ(function(), 60000);
}

TEST_F(X86Codes, GiveBackWhatIsDiscarded)
{
    const size_t before = allocator.codeBytesHeld();
    for (int i = 0; i < 5; i++) {
        Code code(&allocator);
        code.open();
        for (int j = 0; j < 100000; j++)
            code.byteFill(0x90);
    }
    EXPECT_EQ(before, 0u);
    EXPECT_EQ(allocator.codeBytesHeld(), 2 * 16 * 4096u);
}
