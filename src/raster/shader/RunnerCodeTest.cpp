/*
 * Checks the code writer in three ways: by reading its instructions back, by running a small
 * function, and by filling its memory. The first test writes one instruction per case into one
 * block and compares the disassembled lines with the expected texts in the same order. The second
 * builds a loop with jumps both ways and a call, then runs it after Close. The third goes one byte
 * past the end and shows that the same object can be opened again. Each test makes the page heap
 * first if there is none, since the code memory needs it.
 */
#include "raster/shader/RunnerCode.h"

#include "memory/PageHeap.h"
#include "tools/testkit/Disassemble.h"

#include <functional>
#include <gtest/gtest.h>

using Code = RunnerCode;

namespace {

// One page. It must hold all the cases of the first test, and the last test fills it byte by byte.
constexpr size_t kSize = 4096;

} // namespace

// A wrong length in one instruction would also garble those after it, so the first line that
// differs is the one to look at.
TEST(RunnerCode, WritesWhatADisassemblerReads)
{
    // -0x80 is the lowest offset that fits in a signed byte.
    constexpr Code::Address kRunner = { Code::kR14, -0x80 };
    // This offset is too large for a byte and takes four.
    constexpr Code::Address kFar = { Code::kR14, 0x12345 };
    // -20 shows up as -0x14 in the texts. The base is not R14, so the whole of RBP counts.
    constexpr Code::Address kFrame = { Code::kEbp, -20 };
    // The index is a register from R8 on, which needs a prefix bit of its own, apart from that of
    // the base.
    constexpr Code::Address kPixel = { Code::kEsi, 0, Code::kR8 };
    const struct {
        // Lambdas with and without captures have different types; std::function lets them share
        // one array. The captured addresses are locals of this test, which also makes the calls.
        std::function<void(Code&)> write;
        const char* text;
    } cases[] = {
        // Addresses
        { [](Code& c) {
             // Offset 0 needs no offset bytes here, and the base reads r14d, not r14, because its
             // sums wrap at 32 bits.
             c.Put(Code::kLoad, Code::kEax, { Code::kR14, 0 });
         },
            "mov eax,DWORD PTR [r14d]" },
        { [&](Code& c) { c.Put(Code::kLoad, Code::kEcx, kRunner); }, "mov ecx,DWORD PTR [r14d-0x80]" },
        { [&](Code& c) { c.Put(Code::kStore, Code::kR8, kFar); }, "mov DWORD PTR [r14d+0x12345],r8d" },
        { [&](Code& c) { c.Put(Code::kLoadWord, Code::kEax, kFrame); }, "movzx eax,WORD PTR [rbp-0x14]" },
        { [](Code& c) {
             // RBP as a base cannot go without an offset: that encoding means an address with no
             // base register. So a zero byte is written, and the text shows +0x0.
             c.Put(Code::kLoad, Code::kEdx, { Code::kEbp, 0 });
         },
            "mov edx,DWORD PTR [rbp+0x0]" },
        { [](Code& c) {
             // The number of RSP in the base field announces a further byte for base and index, so
             // this base needs that byte even without an index.
             c.Put(Code::kLoad, Code::kEdx, { Code::kEsp, 8 });
         },
            "mov edx,DWORD PTR [rsp+0x8]" },
        { [&](Code& c) { c.Put(Code::kMovd, 3, kPixel); }, "movd xmm3,DWORD PTR [rsi+r8*4]" },
        { [](Code& c) {
             // Index and offset together: with 3 in RCX this reads at RSI + 20.
             c.Put(Code::kMovss, 7, { Code::kEsi, 8, Code::kEcx });
         },
            "movss xmm7,DWORD PTR [rsi+rcx*4+0x8]" },
        { [&](Code& c) { c.LoadAddress(Code::kEdi, kFar); }, "lea rdi,[r14d+0x12345]" },
        // General registers
        { [](Code& c) { c.Put(Code::kLoadWide, Code::kR14, Code::kEdi); }, "mov r14,rdi" },
        { [&](Code& c) { c.Put(Code::kLoadWide, Code::kR15, kFar); }, "mov r15,QWORD PTR [r14d+0x12345]" },
        { [&](Code& c) { c.Put(Code::kStoreWide, Code::kR15, kFar); }, "mov QWORD PTR [r14d+0x12345],r15" },
        { [](Code& c) {
             // In stores, too, the register is passed first, though the text names the memory
             // first.
             c.Put(Code::kStoreByte, Code::kEax, { Code::kR15, 3 });
         },
            "mov BYTE PTR [r15+0x3],al" },
        { [](Code& c) {
             // Without a prefix, register number 6 would mean DH in a byte instruction; the prefix
             // makes it SIL.
             c.Put(Code::kStoreByte, Code::kEsi, { Code::kEax, 3 });
         },
            "mov BYTE PTR [rax+0x3],sil" },
        { [](Code& c) {
             // The same opcode as kStore; the prefix 0x66 narrows it to 16 bits.
             c.Put(Code::kStoreWord, Code::kEax, { Code::kR15, 4 });
         },
            "mov WORD PTR [r15+0x4],ax" },
        { [](Code& c) {
             // A byte is read but all of ECX is written, so the text names a 32-bit register.
             c.Put(Code::kLoadByte, Code::kEcx, { Code::kEax, 2 });
         },
            "movzx ecx,BYTE PTR [rax+0x2]" },
        { [](Code& c) { c.Put(Code::kLoadSigned, Code::kEdx, Code::kEax); }, "movsxd rdx,eax" },
        { [&](Code& c) { c.Put(Code::kAdd, Code::kEax, kFrame); }, "add eax,DWORD PTR [rbp-0x14]" },
        { [](Code& c) { c.Put(Code::kAddWide, Code::kEax, Code::kEcx); }, "add rax,rcx" },
        { [&](Code& c) { c.Put(Code::kSub, Code::kEax, kFrame); }, "sub eax,DWORD PTR [rbp-0x14]" },
        { [&](Code& c) { c.Put(Code::kAnd, Code::kEax, kFrame); }, "and eax,DWORD PTR [rbp-0x14]" },
        { [](Code& c) { c.Put(Code::kOr, Code::kEcx, Code::kEcx); }, "or ecx,ecx" },
        { [](Code& c) { c.Put(Code::kXor, Code::kEax, Code::kEax); }, "xor eax,eax" },
        { [&](Code& c) { c.Put(Code::kCompare, Code::kEax, kFrame); }, "cmp eax,DWORD PTR [rbp-0x14]" },
        { [&](Code& c) { c.Put(Code::kMultiply, Code::kEax, kFrame); }, "imul eax,DWORD PTR [rbp-0x14]" },
        { [](Code& c) { c.Put(Code::kMultiplyWide, Code::kEcx, Code::kEdx); }, "imul rcx,rdx" },
        { [](Code& c) { c.Put(Code::kNot, 0, Code::kEax); }, "not eax" },
        { [](Code& c) { c.SignToRdx(); }, "cqo" },
        { [](Code& c) { c.Put(Code::kDivideWide, 0, Code::kEcx); }, "idiv rcx" },
        { [](Code& c) { c.Put(Code::kMoveIfEqual, Code::kEcx, Code::kR8); }, "cmove ecx,r8d" },
        { [](Code& c) { c.Put(Code::kMoveIfNotEqual, Code::kEax, Code::kEcx); }, "cmovne eax,ecx" },
        { [](Code& c) { c.Put(Code::kMoveIfAbove, Code::kEax, Code::kEcx); }, "cmova eax,ecx" },
        { [](Code& c) { c.Put(Code::kMoveIfNotBelow, Code::kEax, Code::kEcx); }, "cmovae eax,ecx" },
        { [](Code& c) { c.Put(Code::kMoveIfUnordered, Code::kEax, Code::kEcx); }, "cmovp eax,ecx" },
        { [](Code& c) { c.Put(Code::kMoveIfLess, Code::kEax, Code::kEcx); }, "cmovl eax,ecx" },
        { [](Code& c) { c.Put(Code::kMoveIfLessEqual, Code::kEax, Code::kEcx); }, "cmovle eax,ecx" },
        { [](Code& c) { c.Put(Code::kMoveIfGreater, Code::kEax, Code::kEcx); }, "cmovg eax,ecx" },
        { [](Code& c) { c.AddImmediate(Code::kEax, 127); }, "add eax,0x7f" },
        { [](Code& c) { c.AddImmediate(Code::kR15, 128, true); }, "add r15,0x80" },
        { [](Code& c) { c.AndImmediate(Code::kEax, 0xf0ff); }, "and eax,0xf0ff" },
        { [](Code& c) { c.OrImmediate(Code::kEax, 0x3f); }, "or eax,0x3f" },
        { [](Code& c) { c.LoadImmediate(Code::kR8, 1); }, "mov r8d,0x1" },
        { [](Code& c) { c.MultiplyImmediate(Code::kEax, 12); }, "imul eax,eax,0xc" },
        { [](Code& c) { c.ShiftImmediate(Code::kShiftRightSigned, Code::kEcx, 8); }, "sar ecx,0x8" },
        { [](Code& c) { c.ShiftImmediate(Code::kShiftRightSigned, Code::kEax, 32, true); }, "sar rax,0x20" },
        { [](Code& c) { c.Push(Code::kR14); }, "push r14" },
        { [](Code& c) { c.Pop(Code::kEbp); }, "pop rbp" },
        { [](Code& c) { c.Return(); }, "ret" },
        // The x87 unit
        { [&](Code& c) { c.Put(Code::kFld, kFrame); }, "fld DWORD PTR [rbp-0x14]" },
        { [&](Code& c) { c.Put(Code::kFstp, kRunner); }, "fstp DWORD PTR [r14d-0x80]" },
        { [&](Code& c) { c.Put(Code::kFild, kFrame); }, "fild DWORD PTR [rbp-0x14]" },
        { [&](Code& c) { c.Put(Code::kFistp, kFrame); }, "fistp DWORD PTR [rbp-0x14]" },
        { [&](Code& c) { c.Put(Code::kFadd, kFrame); }, "fadd DWORD PTR [rbp-0x14]" },
        { [&](Code& c) { c.Put(Code::kFsub, kFrame); }, "fsub DWORD PTR [rbp-0x14]" },
        { [&](Code& c) { c.Put(Code::kFsubr, kFrame); }, "fsubr DWORD PTR [rbp-0x14]" },
        { [&](Code& c) { c.Put(Code::kFmul, kFrame); }, "fmul DWORD PTR [rbp-0x14]" },
        { [&](Code& c) { c.Put(Code::kFdiv, kFrame); }, "fdiv DWORD PTR [rbp-0x14]" },
        { [&](Code& c) { c.Put(Code::kFldcw, kFrame); }, "fldcw WORD PTR [rbp-0x14]" },
        { [&](Code& c) { c.Put(Code::kFnstcw, kFrame); }, "fnstcw WORD PTR [rbp-0x14]" },
        { [](Code& c) { c.Put(Code::kFldSt); }, "fld st(0)" },
        { [](Code& c) { c.Put(Code::kFstpSt); }, "fstp st(0)" },
        { [](Code& c) { c.Put(Code::kFxch, 1); }, "fxch st(1)" },
        { [](Code& c) { c.Put(Code::kFmulSt, 4); }, "fmul st,st(4)" },
        { [](Code& c) { c.Put(Code::kFsubrSt, 1); }, "fsubr st,st(1)" },
        { [](Code& c) { c.Put(Code::kFdivSt, 1); }, "fdiv st,st(1)" },
        { [](Code& c) { c.Put(Code::kFdivrSt, 1); }, "fdivr st,st(1)" },
        { [](Code& c) { c.Put(Code::kFucomi, 3); }, "fucomi st,st(3)" },
        { [](Code& c) { c.Put(Code::kFcmovBelow, 1); }, "fcmovb st,st(1)" },
        { [](Code& c) { c.Put(Code::kFcmovNotBelow, 1); }, "fcmovnb st,st(1)" },
        { [](Code& c) { c.Put(Code::kFcmovEqual, 3); }, "fcmove st,st(3)" },
        { [](Code& c) { c.Put(Code::kFcmovAbove, 2); }, "fcmovnbe st,st(2)" },
        { [](Code& c) { c.Put(Code::kFcmovNotAbove, 2); }, "fcmovbe st,st(2)" },
        { [](Code& c) { c.Put(Code::kFld1); }, "fld1" },
        { [](Code& c) { c.Put(Code::kFldz); }, "fldz" },
        { [](Code& c) { c.Put(Code::kFldln2); }, "fldln2" },
        { [](Code& c) { c.Put(Code::kFabs); }, "fabs" },
        { [](Code& c) { c.Put(Code::kFchs); }, "fchs" },
        { [](Code& c) { c.Put(Code::kFsqrt); }, "fsqrt" },
        { [](Code& c) { c.Put(Code::kFsin); }, "fsin" },
        { [](Code& c) { c.Put(Code::kFcos); }, "fcos" },
        { [](Code& c) { c.Put(Code::kFpatan); }, "fpatan" },
        { [](Code& c) { c.Put(Code::kFyl2x); }, "fyl2x" },
        { [](Code& c) { c.Put(Code::kFrndint); }, "frndint" },
        { [](Code& c) { c.Put(Code::kEmms); }, "emms" },
        // XMM and MMX registers
        { [&](Code& c) { c.Put(Code::kMovaps, 0, kRunner); }, "movaps xmm0,XMMWORD PTR [r14d-0x80]" },
        { [&](Code& c) { c.Put(Code::kMovapsTo, 1, kFar); }, "movaps XMMWORD PTR [r14d+0x12345],xmm1" },
        { [](Code& c) {
             // Unaligned moves suit pixels, which may lie anywhere; movaps would fault on an
             // address that is not a multiple of 16.
             c.Put(Code::kMovups, 2, { Code::kEax, 0 });
         },
            "movups xmm2,XMMWORD PTR [rax]" },
        { [](Code& c) {
             // Offset 16 is the next group of four floats after the one at the base.
             c.Put(Code::kMovupsTo, 2, { Code::kR15, 16 });
         },
            "movups XMMWORD PTR [r15+0x10],xmm2" },
        { [&](Code& c) { c.Put(Code::kMovssTo, 2, kRunner); }, "movss DWORD PTR [r14d-0x80],xmm2" },
        { [&](Code& c) {
             // Stores the lowest lane alone, 4 bytes.
             c.Put(Code::kMovdTo, 0, { Code::kR15, 4 });
         },
            "movd DWORD PTR [r15+0x4],xmm0" },
        { [](Code& c) {
             // Loads 8 bytes into the lower half of the register and clears the upper half.
             c.Put(Code::kMovq, 1, { Code::kEax, 8 });
         },
            "movq xmm1,QWORD PTR [rax+0x8]" },
        { [](Code& c) { c.Put(Code::kMovqToGeneral, 1, Code::kEcx); }, "movq rcx,xmm1" },
        { [&](Code& c) { c.Put(Code::kAddps, 0, kRunner); }, "addps xmm0,XMMWORD PTR [r14d-0x80]" },
        { [](Code& c) { c.Put(Code::kSubps, 0, 1); }, "subps xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kMulps, 0, 1); }, "mulps xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kDivps, 0, 1); }, "divps xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kMinps, 0, 1); }, "minps xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kMaxps, 0, 1); }, "maxps xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kSqrtps, 0, 1); }, "sqrtps xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kRcpps, 0, 1); }, "rcpps xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kRsqrtps, 0, 1); }, "rsqrtps xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kAndps, 0, 1); }, "andps xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kAndnps, 0, 1); }, "andnps xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kOrps, 0, 1); }, "orps xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kXorps, 0, 1); }, "xorps xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kUnpcklps, 0, 1); }, "unpcklps xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kUnpckhps, 0, 1); }, "unpckhps xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kMovlhps, 0, 2); }, "movlhps xmm0,xmm2" },
        { [](Code& c) { c.Put(Code::kMovhlps, 4, 2); }, "movhlps xmm4,xmm2" },
        { [](Code& c) { c.Put(Code::kCvtdq2ps, 1, 1); }, "cvtdq2ps xmm1,xmm1" },
        { [](Code& c) { c.Put(Code::kCvtps2dq, 1, 1); }, "cvtps2dq xmm1,xmm1" },
        { [](Code& c) { c.Put(Code::kPunpcklwd, 0, 1); }, "punpcklwd xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kPackssdw, 0, 1); }, "packssdw xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kPcmpeqd, 0, 1); }, "pcmpeqd xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kPcmpgtd, 0, 1); }, "pcmpgtd xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kPmaxsw, 0, 1); }, "pmaxsw xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kPminsw, 0, 1); }, "pminsw xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kPmaddwd, 0, 1); }, "pmaddwd xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kPaddd, 0, 1); }, "paddd xmm0,xmm1" },
        { [](Code& c) { c.Put(Code::kPsubd, 0, 1); }, "psubd xmm0,xmm1" },
        { [](Code& c) { c.Compare(Code::kIsEqual, 0, 1); }, "cmpeqps xmm0,xmm1" },
        { [](Code& c) { c.Compare(Code::kIsLess, 0, 1); }, "cmpltps xmm0,xmm1" },
        { [](Code& c) { c.Compare(Code::kIsLessEqual, 0, 1); }, "cmpleps xmm0,xmm1" },
        { [](Code& c) { c.Compare(Code::kIsNotEqual, 0, 1); }, "cmpneqps xmm0,xmm1" },
        { [](Code& c) { c.ShiftLanes(Code::kShiftRight, 1, 16); }, "psrld xmm1,0x10" },
        { [](Code& c) { c.ShiftLanes(Code::kShiftRightSigned, 1, 8); }, "psrad xmm1,0x8" },
        { [](Code& c) { c.ShiftLanes(Code::kShiftLeft, 1, 1); }, "pslld xmm1,0x1" },
        { [](Code& c) { c.Shuffle(1, 0, 0xee); }, "pshufd xmm1,xmm0,0xee" },
        { [](Code& c) { c.Put(Code::kCvtps2pi, 4, 4); }, "cvtps2pi mm4,xmm4" },
        { [](Code& c) { c.Put(Code::kMmxPackssdw, 0, 4); }, "packssdw mm0,mm4" },
        { [](Code& c) { c.Put(Code::kMmxPackuswb, 0, 1); }, "packuswb mm0,mm1" },
        { [](Code& c) {
             // The opcode 0x7f without a prefix means an MMX register, so 8 bytes are stored and
             // not 16.
             c.Put(Code::kMmxMovqTo, 2, { Code::kR15, 8 });
         },
            "movq QWORD PTR [r15+0x8],mm2" },
    };
    // Tests may run alone or after one another in one process, so the heap is made only where
    // there is none.
    if (!PageHeap::Get())
        PageHeap::Create();
    RunnerCode code;
    // If the page were too small, the later instructions would be dropped and the count of lines
    // below would not match.
    code.Open(kSize);
    // Taken after Open, since there is no memory before it.
    const uint8_t* const start = code.Here();
    for (const auto& c : cases)
        c.write(code);
    // The bytes are only read here, never run, so Close is not needed. They must be read before
    // code goes out of scope and frees them.
    const auto lines = Disassemble(start, size_t(code.Here() - start));
    // Stops the test when the counts differ, or the loop could read past the end of cases.
    ASSERT_EQ(lines.size(), std::size(cases));
    // A mismatch does not end the loop, so one run reports every wrong instruction.
    for (size_t i = 0; i < lines.size(); i++)
        EXPECT_EQ(lines[i], cases[i].text);
}

// The code written here adds the first argument to a sum as many times as the second one says,
// then has a C++ function double the sum. It relies on the System V calling convention: arguments
// in EDI and ESI, the result in EAX.
TEST(RunnerCode, JumpsCallsAndComesBack)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    RunnerCode code;
    code.Open(kSize);
    code.Align();
    // Taken after Align, so that the function starts at a multiple of 16. It must not be called
    // before Close has made the memory executable.
    const auto run = reinterpret_cast<int (*)(int, int)>(const_cast<uint8_t*>(code.Here()));
    // It captures nothing, so it converts to the plain function pointer that Call needs.
    const auto twice = [](int x) { return 2 * x; };
    // On entry the stack is 8 bytes off a multiple of 16; this push evens it out, as the
    // convention demands at the call below.
    code.Push(Code::kEbp);
    // EAX is both the sum, from 0, and the zero for the comparison. It must be cleared first, as
    // xor changes the flags.
    code.Put(Code::kXor, Code::kEax, Code::kEax);
    code.Put(Code::kCompare, Code::kEsi, Code::kEax);
    // Without this way out, a count of 0 would drop to -1 and the loop would go on for 2^32
    // rounds.
    const size_t toEnd = code.JumpIfEqual(); // second argument 0
    const uint8_t* const top = code.Here();
    code.Put(Code::kAdd, Code::kEax, Code::kEdi);
    // Sets the zero flag when the count reaches 0, so the jump back needs no comparison. Nothing
    // that changes flags may come between them.
    code.AddImmediate(Code::kEsi, -1);
    // The loop body is 2 + 3 bytes and this jump 6, so the distance written is -11.
    code.JumpBackIfNotEqual(top);
    // The sum becomes the argument of the call.
    code.Put(Code::kLoad, Code::kEdi, Code::kEax);
    // The result comes back in EAX, where this function leaves its own.
    code.Call(static_cast<int (*)(int)>(twice));
    // Skips the next instruction, which would spoil the result with -1 if the jump did not work.
    const size_t over = code.Jump();
    code.LoadImmediate(Code::kEax, -1);
    // The skipped instruction has 5 bytes, so 5 is the distance filled in.
    code.Land(over);
    // Both jumps land on the same place, ahead of the pop: the stack has to be restored on either
    // way.
    code.Land(toEnd);
    code.Pop(Code::kEbp);
    code.Return();
    // A failed Close has freed the memory, so the test must stop before it calls run.
    ASSERT_TRUE(code.Close());
    // 7 + 7 + 7 = 21, and doubled 42.
    EXPECT_EQ(run(7, 3), 42);
    // Goes straight to the end with the 0 in EAX, past the loop and the call.
    EXPECT_EQ(run(7, 0), 0);
}

// Checks the exact limit, that a failure lasts until Close, and that Open clears it.
TEST(RunnerCode, FailsWhenItsMemoryIsFull)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    RunnerCode code;
    code.Open(kSize);
    // Return writes a single byte, so 4096 of them fill the page exactly.
    for (size_t i = 0; i < kSize; i++)
        code.Return();
    // The last byte made 4095 + 1, which is not more than 4096: a full page is no failure yet.
    EXPECT_FALSE(code.Failed());
    // 4096 + 1 is too much. The byte is dropped and the failure noted.
    code.Return();
    EXPECT_TRUE(code.Failed());
    // Close refuses incomplete code and frees its memory.
    EXPECT_FALSE(code.Close());
    // With the old memory gone, this takes a new page and writes from its start.
    code.Open(kSize); // anew
    code.Return();
    // Succeeds only if neither the failure nor the old fill level was carried over.
    EXPECT_TRUE(code.Close());
}
