#pragma once

// Every instruction that generated routines can hold, and the forms that it has.
//
// A form: the kinds of its operands, the code word (X86Instruction), what follows the code, the
// value behind it, and whether its first operand is read. Of the forms that admit the operands
// the first is taken. Instructions bear the names that the processor's maker gave them.

// clang-format off
#define ASSEMBLER_INSTRUCTIONS(I) \
    I(adc, { { kRm32, kImm32, kNone }, 2 * kDigit | 0x81, kOperands, kValue, kReadsFirst }) \
    I(add, \
        { { kReg32, kRm32, kNone }, 0x03, kOperands, kNothing, kReadsFirst }, \
        { { kReg64, kRm64, kNone }, kWide | 0x03, kOperands, kNothing, kReadsFirst }, \
        { { kRm32, kImm32, kNone }, 0x81, kOperands, kValue, kReadsFirst }, \
        { { kRm64, kImm32, kNone }, kWide | 0x81, kOperands, kValue, kReadsFirst }) \
    I(addps, { { kXmm, kRm128, kNone }, kEscape | 0x58, kOperands, kNothing, kReadsFirst }) \
    I(addss, { { kXmm, kXmmRm32, kNone }, kF3 | kEscape | 0x58, kOperands, kNothing, kReadsFirst }) \
    I(align, { { kImm32, kNone, kNone }, 0x90, kAlign, kNothing, kReadsFirst }) \
    I(and_, \
        { { kReg32, kRm32, kNone }, 0x23, kOperands, kNothing, kReadsFirst }, \
        { { kReg64, kRm64, kNone }, kWide | 0x23, kOperands, kNothing, kReadsFirst }, \
        { { kRm32, kImm32, kNone }, 4 * kDigit | 0x81, kOperands, kValue, kReadsFirst }, \
        { { kRm64, kImm32, kNone }, kWide | 4 * kDigit | 0x81, kOperands, kValue, kReadsFirst }) \
    I(andnps, { { kXmm, kRm128, kNone }, kEscape | 0x55, kOperands, kNothing, kReadsFirst }) \
    I(andps, { { kXmm, kRm128, kNone }, kEscape | 0x54, kOperands, kNothing, kReadsFirst }) \
    I(call, { { kImm32, kNone, kNone }, 0xe8, kCode, kDistance, kReadsFirst }) \
    I(cdq, { { kNone, kNone, kNone }, 0x99, kCode, kNothing, kReadsFirst }) \
    I(cmova, { { kReg32, kRm32, kNone }, kEscape | 0x47, kOperands, kNothing, kReadsFirst }) \
    I(cmovae, { { kReg32, kRm32, kNone }, kEscape | 0x43, kOperands, kNothing, kReadsFirst }) \
    I(cmovb, { { kReg32, kRm32, kNone }, kEscape | 0x42, kOperands, kNothing, kReadsFirst }) \
    I(cmovbe, { { kReg32, kRm32, kNone }, kEscape | 0x46, kOperands, kNothing, kReadsFirst }) \
    I(cmovc, { { kReg32, kRm32, kNone }, kEscape | 0x42, kOperands, kNothing, kReadsFirst }) \
    I(cmove, \
        { { kReg32, kRm32, kNone }, kEscape | 0x44, kOperands, kNothing, kReadsFirst }, \
        { { kReg64, kRm64, kNone }, kEscape | kWide | 0x44, kOperands, kNothing, kReadsFirst }) \
    I(cmovg, { { kReg32, kRm32, kNone }, kEscape | 0x4f, kOperands, kNothing, kReadsFirst }) \
    I(cmovge, { { kReg32, kRm32, kNone }, kEscape | 0x4d, kOperands, kNothing, kReadsFirst }) \
    I(cmovl, \
        { { kReg32, kRm32, kNone }, kEscape | 0x4c, kOperands, kNothing, kReadsFirst }, \
        { { kReg64, kRm64, kNone }, kEscape | kWide | 0x4c, kOperands, kNothing, kReadsFirst }) \
    I(cmovle, { { kReg32, kRm32, kNone }, kEscape | 0x4e, kOperands, kNothing, kReadsFirst }) \
    I(cmovna, { { kReg32, kRm32, kNone }, kEscape | 0x46, kOperands, kNothing, kReadsFirst }) \
    I(cmovnae, { { kReg32, kRm32, kNone }, kEscape | 0x42, kOperands, kNothing, kReadsFirst }) \
    I(cmovnb, { { kReg32, kRm32, kNone }, kEscape | 0x43, kOperands, kNothing, kReadsFirst }) \
    I(cmovnbe, { { kReg32, kRm32, kNone }, kEscape | 0x47, kOperands, kNothing, kReadsFirst }) \
    I(cmovnc, { { kReg32, kRm32, kNone }, kEscape | 0x43, kOperands, kNothing, kReadsFirst }) \
    I(cmovne, { { kReg32, kRm32, kNone }, kEscape | 0x45, kOperands, kNothing, kReadsFirst }) \
    I(cmovng, { { kReg32, kRm32, kNone }, kEscape | 0x4e, kOperands, kNothing, kReadsFirst }) \
    I(cmovnge, { { kReg32, kRm32, kNone }, kEscape | 0x4c, kOperands, kNothing, kReadsFirst }) \
    I(cmovnl, { { kReg32, kRm32, kNone }, kEscape | 0x4d, kOperands, kNothing, kReadsFirst }) \
    I(cmovnle, { { kReg32, kRm32, kNone }, kEscape | 0x4f, kOperands, kNothing, kReadsFirst }) \
    I(cmovno, { { kReg32, kRm32, kNone }, kEscape | 0x41, kOperands, kNothing, kReadsFirst }) \
    I(cmovnp, { { kReg32, kRm32, kNone }, kEscape | 0x4b, kOperands, kNothing, kReadsFirst }) \
    I(cmovns, { { kReg32, kRm32, kNone }, kEscape | 0x49, kOperands, kNothing, kReadsFirst }) \
    I(cmovnz, { { kReg32, kRm32, kNone }, kEscape | 0x45, kOperands, kNothing, kReadsFirst }) \
    I(cmovo, { { kReg32, kRm32, kNone }, kEscape | 0x40, kOperands, kNothing, kReadsFirst }) \
    I(cmovp, { { kReg32, kRm32, kNone }, kEscape | 0x4a, kOperands, kNothing, kReadsFirst }) \
    I(cmovpe, { { kReg32, kRm32, kNone }, kEscape | 0x4a, kOperands, kNothing, kReadsFirst }) \
    I(cmovpo, { { kReg32, kRm32, kNone }, kEscape | 0x4b, kOperands, kNothing, kReadsFirst }) \
    I(cmovs, { { kReg32, kRm32, kNone }, kEscape | 0x48, kOperands, kNothing, kReadsFirst }) \
    I(cmovz, { { kReg32, kRm32, kNone }, kEscape | 0x44, kOperands, kNothing, kReadsFirst }) \
    I(cmp, \
        { { kRm8, kReg8, kNone }, kByte | 0x38, kOperands, kNothing, kReadsFirst }, \
        { { kReg32, kRm32, kNone }, 0x3b, kOperands, kNothing, kReadsFirst }, \
        { { kRm32, kImm32, kNone }, 7 * kDigit | 0x81, kOperands, kValue, kReadsFirst }) \
    I(cmpeqps, { { kXmm, kRm128, kNone }, kEscape | 0xc2, kOperands, kPredicate + 0, kReadsFirst }) \
    I(cmpeqss, { { kXmm, kXmmRm32, kNone }, kF3 | kEscape | 0xc2, kOperands, kPredicate + 0, kReadsFirst }) \
    I(cmpleps, { { kXmm, kRm128, kNone }, kEscape | 0xc2, kOperands, kPredicate + 2, kReadsFirst }) \
    I(cmpless, { { kXmm, kXmmRm32, kNone }, kF3 | kEscape | 0xc2, kOperands, kPredicate + 2, kReadsFirst }) \
    I(cmpltps, { { kXmm, kRm128, kNone }, kEscape | 0xc2, kOperands, kPredicate + 1, kReadsFirst }) \
    I(cmpltss, { { kXmm, kXmmRm32, kNone }, kF3 | kEscape | 0xc2, kOperands, kPredicate + 1, kReadsFirst }) \
    I(cmpneqps, { { kXmm, kRm128, kNone }, kEscape | 0xc2, kOperands, kPredicate + 4, kReadsFirst }) \
    I(cmpneqss, { { kXmm, kXmmRm32, kNone }, kF3 | kEscape | 0xc2, kOperands, kPredicate + 4, kReadsFirst }) \
    I(cmpnleps, { { kXmm, kRm128, kNone }, kEscape | 0xc2, kOperands, kPredicate + 6, kReadsFirst }) \
    I(cmpnless, { { kXmm, kXmmRm32, kNone }, kF3 | kEscape | 0xc2, kOperands, kPredicate + 6, kReadsFirst }) \
    I(cmpnltps, { { kXmm, kRm128, kNone }, kEscape | 0xc2, kOperands, kPredicate + 5, kReadsFirst }) \
    I(cmpnltss, { { kXmm, kXmmRm32, kNone }, kF3 | kEscape | 0xc2, kOperands, kPredicate + 5, kReadsFirst }) \
    I(cmpordps, { { kXmm, kRm128, kNone }, kEscape | 0xc2, kOperands, kPredicate + 7, kReadsFirst }) \
    I(cmpordss, { { kXmm, kXmmRm32, kNone }, kF3 | kEscape | 0xc2, kOperands, kPredicate + 7, kReadsFirst }) \
    I(cmpps, { { kXmm, kRm128, kImm8 }, kEscape | 0xc2, kOperands, kByteValue, kReadsFirst }) \
    I(cmpss, { { kXmm, kXmmRm32, kImm8 }, kF3 | kEscape | 0xc2, kOperands, kByteValue, kReadsFirst }) \
    I(cmpunordps, { { kXmm, kRm128, kNone }, kEscape | 0xc2, kOperands, kPredicate + 3, kReadsFirst }) \
    I(cmpunordss, { { kXmm, kXmmRm32, kNone }, kF3 | kEscape | 0xc2, kOperands, kPredicate + 3, kReadsFirst }) \
    I(comiss, { { kXmm, kXmmRm32, kNone }, kEscape | 0x2f, kOperands, kNothing, kReadsFirst }) \
    I(cvtdq2ps, { { kXmm, kRm128, kNone }, kEscape | 0x5b, kOperands, kNothing, kWritesFirst }) \
    I(cvtpi2ps, { { kXmm, kMmxRm64, kNone }, kEscape | 0x2a, kOperands, kNothing, kReadsFirst }) \
    I(cvtps2dq, { { kXmm, kRm128, kNone }, k66 | kEscape | 0x5b, kOperands, kNothing, kWritesFirst }) \
    I(cvtps2pi, { { kMmx, kXmmRm64, kNone }, kEscape | 0x2d, kOperands, kNothing, kWritesFirst }) \
    I(cvtsi2ss, { { kXmm, kRm32, kNone }, kF3 | kEscape | 0x2a, kOperands, kNothing, kReadsFirst }) \
    I(cvtss2si, { { kReg32, kXmmRm32, kNone }, kF3 | kEscape | 0x2d, kOperands, kNothing, kWritesFirst }) \
    I(cvttps2dq, { { kXmm, kRm128, kNone }, kF3 | kEscape | 0x5b, kOperands, kNothing, kWritesFirst }) \
    I(cvttps2pi, { { kMmx, kXmmRm64, kNone }, kEscape | 0x2c, kOperands, kNothing, kWritesFirst }) \
    I(cvttss2si, { { kReg32, kXmmRm32, kNone }, kF3 | kEscape | 0x2c, kOperands, kNothing, kWritesFirst }) \
    I(divps, { { kXmm, kRm128, kNone }, kEscape | 0x5e, kOperands, kNothing, kReadsFirst }) \
    I(divss, { { kXmm, kXmmRm32, kNone }, kF3 | kEscape | 0x5e, kOperands, kNothing, kReadsFirst }) \
    I(emms, { { kNone, kNone, kNone }, kEscape | 0x77, kCode, kNothing, kReadsFirst }) \
    I(fadd, { { kMem32, kNone, kNone }, 0xd8, kOperands, kNothing, kReadsFirst }) \
    I(fcmovb, \
        { { kFpu, kNone, kNone }, 0xda, kFpuCode, kPredicate + 0, kReadsFirst }, \
        { { kSt0, kFpu, kNone }, 0xda, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fcmovbe, \
        { { kFpu, kNone, kNone }, 2 * kDigit | 0xda, kFpuCode, kPredicate + 0, kReadsFirst }, \
        { { kSt0, kFpu, kNone }, 2 * kDigit | 0xda, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fcmove, \
        { { kFpu, kNone, kNone }, 1 * kDigit | 0xda, kFpuCode, kPredicate + 0, kReadsFirst }, \
        { { kSt0, kFpu, kNone }, 1 * kDigit | 0xda, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fcmovnb, \
        { { kFpu, kNone, kNone }, 0xdb, kFpuCode, kPredicate + 0, kReadsFirst }, \
        { { kSt0, kFpu, kNone }, 0xdb, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fcmovnbe, \
        { { kFpu, kNone, kNone }, 2 * kDigit | 0xdb, kFpuCode, kPredicate + 0, kReadsFirst }, \
        { { kSt0, kFpu, kNone }, 2 * kDigit | 0xdb, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fcmovne, \
        { { kFpu, kNone, kNone }, 1 * kDigit | 0xdb, kFpuCode, kPredicate + 0, kReadsFirst }, \
        { { kSt0, kFpu, kNone }, 1 * kDigit | 0xdb, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fcmovnu, \
        { { kFpu, kNone, kNone }, 3 * kDigit | 0xdb, kFpuCode, kPredicate + 0, kReadsFirst }, \
        { { kSt0, kFpu, kNone }, 3 * kDigit | 0xdb, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fcmovu, \
        { { kFpu, kNone, kNone }, 3 * kDigit | 0xda, kFpuCode, kPredicate + 0, kReadsFirst }, \
        { { kSt0, kFpu, kNone }, 3 * kDigit | 0xda, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fcom, { { kSt0, kFpu, kNone }, 2 * kDigit | 0xd8, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fcomi, \
        { { kFpu, kNone, kNone }, 6 * kDigit | 0xdb, kFpuCode, kPredicate + 0, kReadsFirst }, \
        { { kSt0, kFpu, kNone }, 6 * kDigit | 0xdb, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fcomip, \
        { { kFpu, kNone, kNone }, 6 * kDigit | 0xdf, kFpuCode, kPredicate + 0, kReadsFirst }, \
        { { kSt0, kFpu, kNone }, 6 * kDigit | 0xdf, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fcomp, { { kSt0, kFpu, kNone }, 3 * kDigit | 0xd8, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fdiv, { { kMem32, kNone, kNone }, 6 * kDigit | 0xd8, kOperands, kNothing, kReadsFirst }) \
    I(fdivr, { { kMem32, kNone, kNone }, 7 * kDigit | 0xd8, kOperands, kNothing, kReadsFirst }) \
    I(ffree, { { kFpu, kNone, kNone }, 0xdd, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fild, { { kMem32, kNone, kNone }, 0xdb, kOperands, kNothing, kReadsFirst }) \
    I(fistp, { { kMem32, kNone, kNone }, 3 * kDigit | 0xdb, kOperands, kNothing, kReadsFirst }) \
    I(fld, { { kMem32, kNone, kNone }, 0xd9, kOperands, kNothing, kReadsFirst }) \
    I(fldcw, { { kMem16, kNone, kNone }, 5 * kDigit | 0xd9, kOperands, kNothing, kReadsFirst }) \
    I(fmul, { { kMem32, kNone, kNone }, 1 * kDigit | 0xd8, kOperands, kNothing, kReadsFirst }) \
    I(fnstsw, { { kAx, kNone, kNone }, 4 * kDigit | 0xdf, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fsqrt, { { kNone, kNone, kNone }, 7 * kDigit | 0xd9, kFpuCode, kPredicate + 2, kReadsFirst }) \
    I(fst, { { kFpu, kNone, kNone }, 2 * kDigit | 0xdd, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fstcw, { { kMem16, kNone, kNone }, kWait | 7 * kDigit | 0xd9, kOperands, kNothing, kReadsFirst }) \
    I(fstp, { { kMem32, kNone, kNone }, 3 * kDigit | 0xd9, kOperands, kNothing, kReadsFirst }) \
    I(fsub, { { kMem32, kNone, kNone }, 4 * kDigit | 0xd8, kOperands, kNothing, kReadsFirst }) \
    I(fucom, { { kSt0, kFpu, kNone }, 4 * kDigit | 0xdd, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fucomi, \
        { { kFpu, kNone, kNone }, 5 * kDigit | 0xdb, kFpuCode, kPredicate + 0, kReadsFirst }, \
        { { kSt0, kFpu, kNone }, 5 * kDigit | 0xdb, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fucomip, \
        { { kFpu, kNone, kNone }, 5 * kDigit | 0xdf, kFpuCode, kPredicate + 0, kReadsFirst }, \
        { { kSt0, kFpu, kNone }, 5 * kDigit | 0xdf, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fucomp, { { kSt0, kFpu, kNone }, 5 * kDigit | 0xdd, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(fxch, \
        { { kFpu, kNone, kNone }, 1 * kDigit | 0xd9, kFpuCode, kPredicate + 0, kReadsFirst }, \
        { { kSt0, kFpu, kNone }, 1 * kDigit | 0xd9, kFpuCode, kPredicate + 0, kReadsFirst }) \
    I(idiv, { { kRm32, kNone, kNone }, 7 * kDigit | 0xf7, kOperands, kNothing, kReadsFirst }) \
    I(imul, \
        { { kReg32, kRm32, kNone }, kEscape | 0xaf, kOperands, kNothing, kReadsFirst }, \
        { { kReg32, kImm32, kNone }, 0x69, kOperands, kValue, kReadsFirst }, \
        { { kReg64, kImm32, kNone }, kWide | 0x69, kOperands, kValue, kReadsFirst }) \
    I(ja, { { kImm32, kNone, kNone }, kEscape | 0x87, kCode, kDistance, kReadsFirst }) \
    I(jae, { { kImm32, kNone, kNone }, kEscape | 0x83, kCode, kDistance, kReadsFirst }) \
    I(jb, { { kImm32, kNone, kNone }, kEscape | 0x82, kCode, kDistance, kReadsFirst }) \
    I(jbe, { { kImm32, kNone, kNone }, kEscape | 0x86, kCode, kDistance, kReadsFirst }) \
    I(jc, { { kImm32, kNone, kNone }, kEscape | 0x82, kCode, kDistance, kReadsFirst }) \
    I(je, { { kImm32, kNone, kNone }, kEscape | 0x84, kCode, kDistance, kReadsFirst }) \
    I(jg, { { kImm32, kNone, kNone }, kEscape | 0x8f, kCode, kDistance, kReadsFirst }) \
    I(jge, { { kImm32, kNone, kNone }, kEscape | 0x8d, kCode, kDistance, kReadsFirst }) \
    I(jl, { { kImm32, kNone, kNone }, kEscape | 0x8c, kCode, kDistance, kReadsFirst }) \
    I(jle, { { kImm32, kNone, kNone }, kEscape | 0x8e, kCode, kDistance, kReadsFirst }) \
    I(jmp, { { kImm32, kNone, kNone }, 0xe9, kCode, kDistance, kReadsFirst }) \
    I(jna, { { kImm32, kNone, kNone }, kEscape | 0x86, kCode, kDistance, kReadsFirst }) \
    I(jnae, { { kImm32, kNone, kNone }, kEscape | 0x82, kCode, kDistance, kReadsFirst }) \
    I(jnb, { { kImm32, kNone, kNone }, kEscape | 0x83, kCode, kDistance, kReadsFirst }) \
    I(jnbe, { { kImm32, kNone, kNone }, kEscape | 0x87, kCode, kDistance, kReadsFirst }) \
    I(jnc, { { kImm32, kNone, kNone }, kEscape | 0x83, kCode, kDistance, kReadsFirst }) \
    I(jne, { { kImm32, kNone, kNone }, kEscape | 0x85, kCode, kDistance, kReadsFirst }) \
    I(jng, { { kImm32, kNone, kNone }, kEscape | 0x8e, kCode, kDistance, kReadsFirst }) \
    I(jnge, { { kImm32, kNone, kNone }, kEscape | 0x8c, kCode, kDistance, kReadsFirst }) \
    I(jnl, { { kImm32, kNone, kNone }, kEscape | 0x8d, kCode, kDistance, kReadsFirst }) \
    I(jnle, { { kImm32, kNone, kNone }, kEscape | 0x8f, kCode, kDistance, kReadsFirst }) \
    I(jno, { { kImm32, kNone, kNone }, kEscape | 0x81, kCode, kDistance, kReadsFirst }) \
    I(jnp, { { kImm32, kNone, kNone }, kEscape | 0x8b, kCode, kDistance, kReadsFirst }) \
    I(jns, { { kImm32, kNone, kNone }, kEscape | 0x89, kCode, kDistance, kReadsFirst }) \
    I(jnz, { { kImm32, kNone, kNone }, kEscape | 0x85, kCode, kDistance, kReadsFirst }) \
    I(jo, { { kImm32, kNone, kNone }, kEscape | 0x80, kCode, kDistance, kReadsFirst }) \
    I(jp, { { kImm32, kNone, kNone }, kEscape | 0x8a, kCode, kDistance, kReadsFirst }) \
    I(js, { { kImm32, kNone, kNone }, kEscape | 0x88, kCode, kDistance, kReadsFirst }) \
    I(jz, { { kImm32, kNone, kNone }, kEscape | 0x84, kCode, kDistance, kReadsFirst }) \
    I(lea, \
        { { kReg32, kMem, kNone }, 0x8d, kOperands, kNothing, kReadsFirst }, \
        { { kReg64, kMem, kNone }, kWide | 0x8d, kOperands, kNothing, kReadsFirst }) \
    I(maxps, { { kXmm, kRm128, kNone }, kEscape | 0x5f, kOperands, kNothing, kReadsFirst }) \
    I(maxss, { { kXmm, kXmmRm32, kNone }, kF3 | kEscape | 0x5f, kOperands, kNothing, kReadsFirst }) \
    I(minps, { { kXmm, kRm128, kNone }, kEscape | 0x5d, kOperands, kNothing, kReadsFirst }) \
    I(minss, { { kXmm, kXmmRm32, kNone }, kF3 | kEscape | 0x5d, kOperands, kNothing, kReadsFirst }) \
    I(mov, \
        { { kRm8, kReg8, kNone }, kByte | 0x88, kOperands, kNothing, kReadsFirst }, \
        { { kRm16, kReg16, kNone }, k66 | 0x89, kOperands, kNothing, kReadsFirst }, \
        { { kRm32, kReg32, kNone }, 0x89, kOperands, kNothing, kWritesFirst }, \
        { { kRm64, kReg64, kNone }, kWide | 0x89, kOperands, kNothing, kWritesFirst }, \
        { { kReg8, kRm8, kNone }, kByte | 0x8a, kOperands, kNothing, kReadsFirst }, \
        { { kReg16, kRm16, kNone }, k66 | 0x8b, kOperands, kNothing, kReadsFirst }, \
        { { kReg32, kRm32, kNone }, 0x8b, kOperands, kNothing, kWritesFirst }, \
        { { kReg64, kRm64, kNone }, kWide | 0x8b, kOperands, kNothing, kWritesFirst }, \
        { { kReg8, kImm8, kNone }, kByte | 0xb0, kCodeWithRegister, kByteValue, kReadsFirst }, \
        { { kReg16, kImm16, kNone }, k66 | 0xb8, kCodeWithRegister, kWordValue, kReadsFirst }, \
        { { kReg32, kImm32, kNone }, 0xb8, kCodeWithRegister, kValue, kWritesFirst }, \
        { { kReg64, kImm64, kNone }, kWide | 0xb8, kCodeWithRegister, kWideValue, kWritesFirst }, \
        { { kRm8, kImm8, kNone }, kByte | 0xc6, kOperands, kByteValue, kReadsFirst }, \
        { { kRm16, kImm16, kNone }, k66 | 0xc7, kOperands, kWordValue, kReadsFirst }, \
        { { kRm32, kImm32, kNone }, 0xc7, kOperands, kValue, kWritesFirst }, \
        { { kRm64, kImm32, kNone }, kWide | 0xc7, kOperands, kValue, kWritesFirst }) \
    I(movaps, \
        { { kXmm, kRm128, kNone }, kEscape | 0x28, kOperands, kNothing, kWritesFirst }, \
        { { kRm128, kXmm, kNone }, kEscape | 0x29, kOperands, kNothing, kWritesFirst }) \
    I(movd, \
        { { kMmx, kRm32, kNone }, kEscape | 0x6e, kOperands, kNothing, kWritesFirst }, \
        { { kMmx, kRm64, kNone }, kEscape | kWide | 0x6e, kOperands, kNothing, kWritesFirst }, \
        { { kRm32, kMmx, kNone }, kEscape | 0x7e, kOperands, kNothing, kWritesFirst }, \
        { { kRm64, kMmx, kNone }, kEscape | kWide | 0x7e, kOperands, kNothing, kWritesFirst }, \
        { { kXmm, kRm32, kNone }, k66 | kEscape | 0x6e, kOperands, kNothing, kWritesFirst }, \
        { { kXmm, kRm64, kNone }, k66 | kEscape | kWide | 0x6e, kOperands, kNothing, kWritesFirst }, \
        { { kRm32, kXmm, kNone }, k66 | kEscape | 0x7e, kOperands, kNothing, kWritesFirst }, \
        { { kRm64, kXmm, kNone }, k66 | kEscape | kWide | 0x7e, kOperands, kNothing, kWritesFirst }) \
    I(movdq2q, { { kMmx, kXmm, kNone }, kF2 | kEscape | 0xd6, kOperands, kNothing, kWritesFirst }) \
    I(movdqa, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0x6f, kOperands, kNothing, kWritesFirst }, \
        { { kRm128, kXmm, kNone }, k66 | kEscape | 0x7f, kOperands, kNothing, kWritesFirst }) \
    I(movdqu, \
        { { kXmm, kRm128, kNone }, kF3 | kEscape | 0x6f, kOperands, kNothing, kWritesFirst }, \
        { { kRm128, kXmm, kNone }, kF3 | kEscape | 0x7f, kOperands, kNothing, kWritesFirst }) \
    I(movhlps, { { kXmm, kXmm, kNone }, kEscape | 0x12, kOperands, kNothing, kReadsFirst }) \
    I(movhps, \
        { { kXmm, kMem64, kNone }, kEscape | 0x16, kOperands, kNothing, kReadsFirst }, \
        { { kMem64, kXmm, kNone }, kEscape | 0x17, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kXmm, kNone }, kEscape | 0x16, kOperands, kNothing, kReadsFirst }) \
    I(movlhps, { { kXmm, kXmm, kNone }, kEscape | 0x16, kOperands, kNothing, kReadsFirst }) \
    I(movlps, \
        { { kXmm, kMem64, kNone }, kEscape | 0x12, kOperands, kNothing, kReadsFirst }, \
        { { kMem64, kXmm, kNone }, kEscape | 0x13, kOperands, kNothing, kReadsFirst }) \
    I(movmskps, { { kReg32, kXmm, kNone }, kEscape | 0x50, kOperands, kNothing, kWritesFirst }) \
    I(movntps, { { kMem128, kXmm, kNone }, kEscape | 0x2b, kOperands, kNothing, kReadsFirst }) \
    I(movntq, { { kMem64, kMmx, kNone }, kEscape | 0xe7, kOperands, kNothing, kReadsFirst }) \
    I(movq, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0x6f, kOperands, kNothing, kWritesFirst }, \
        { { kMmxRm64, kMmx, kNone }, kEscape | 0x7f, kOperands, kNothing, kWritesFirst }, \
        { { kXmm, kXmmRm64, kNone }, kF3 | kEscape | 0x7e, kOperands, kNothing, kWritesFirst }, \
        { { kXmmRm64, kXmm, kNone }, k66 | kEscape | 0xd6, kOperands, kNothing, kWritesFirst }) \
    I(movq2dq, { { kXmm, kMmx, kNone }, kF3 | kEscape | 0xd6, kOperands, kNothing, kWritesFirst }) \
    I(movss, \
        { { kXmm, kXmmRm32, kNone }, kF3 | kEscape | 0x10, kOperands, kNothing, kReadsFirst }, \
        { { kXmmRm32, kXmm, kNone }, kF3 | kEscape | 0x11, kOperands, kNothing, kReadsFirst }) \
    I(movsx, { { kReg32, kRm16, kNone }, kEscape | 0xbf, kOperands, kNothing, kWritesFirst }) \
    I(movups, \
        { { kXmm, kRm128, kNone }, kEscape | 0x10, kOperands, kNothing, kWritesFirst }, \
        { { kRm128, kXmm, kNone }, kEscape | 0x11, kOperands, kNothing, kWritesFirst }) \
    I(movzx, \
        { { kReg32, kRm8, kNone }, kEscape | kByte | 0xb6, kOperands, kNothing, kWritesFirst }, \
        { { kReg32, kRm16, kNone }, kEscape | 0xb7, kOperands, kNothing, kWritesFirst }) \
    I(mul, { { kRm16, kNone, kNone }, k66 | 4 * kDigit | 0xf7, kOperands, kNothing, kReadsFirst }) \
    I(mulps, { { kXmm, kRm128, kNone }, kEscape | 0x59, kOperands, kNothing, kReadsFirst }) \
    I(mulss, { { kXmm, kXmmRm32, kNone }, kF3 | kEscape | 0x59, kOperands, kNothing, kReadsFirst }) \
    I(neg, { { kRm32, kNone, kNone }, 3 * kDigit | 0xf7, kOperands, kNothing, kReadsFirst }) \
    I(nop, { { kNone, kNone, kNone }, 0x90, kCode, kNothing, kReadsFirst }) \
    I(not_, { { kRm32, kNone, kNone }, 2 * kDigit | 0xf7, kOperands, kNothing, kReadsFirst }) \
    I(or_, \
        { { kRm32, kReg32, kNone }, 0x09, kOperands, kNothing, kReadsFirst }, \
        { { kReg32, kRm32, kNone }, 0x0b, kOperands, kNothing, kReadsFirst }, \
        { { kRm16, kImm16, kNone }, k66 | 1 * kDigit | 0x81, kOperands, kWordValue, kReadsFirst }, \
        { { kRm32, kImm32, kNone }, 1 * kDigit | 0x81, kOperands, kValue, kReadsFirst }) \
    I(orps, { { kXmm, kRm128, kNone }, kEscape | 0x56, kOperands, kNothing, kReadsFirst }) \
    I(pabsb, \
        { { kMmx, kMmxRm64, kNone }, k38 | 0x1c, kOperands, kNothing, kWritesFirst }, \
        { { kXmm, kRm128, kNone }, k66 | k38 | 0x1c, kOperands, kNothing, kWritesFirst }) \
    I(pabsd, \
        { { kMmx, kMmxRm64, kNone }, k38 | 0x1e, kOperands, kNothing, kWritesFirst }, \
        { { kXmm, kRm128, kNone }, k66 | k38 | 0x1e, kOperands, kNothing, kWritesFirst }) \
    I(pabsw, \
        { { kMmx, kMmxRm64, kNone }, k38 | 0x1d, kOperands, kNothing, kWritesFirst }, \
        { { kXmm, kRm128, kNone }, k66 | k38 | 0x1d, kOperands, kNothing, kWritesFirst }) \
    I(packssdw, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0x6b, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0x6b, kOperands, kNothing, kReadsFirst }) \
    I(packsswb, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0x63, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0x63, kOperands, kNothing, kReadsFirst }) \
    I(packuswb, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0x67, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0x67, kOperands, kNothing, kReadsFirst }) \
    I(paddb, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xfc, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xfc, kOperands, kNothing, kReadsFirst }) \
    I(paddd, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xfe, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xfe, kOperands, kNothing, kReadsFirst }) \
    I(paddq, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xd4, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xd4, kOperands, kNothing, kReadsFirst }) \
    I(paddsb, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xec, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xec, kOperands, kNothing, kReadsFirst }) \
    I(paddsw, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xed, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xed, kOperands, kNothing, kReadsFirst }) \
    I(paddusb, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xdc, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xdc, kOperands, kNothing, kReadsFirst }) \
    I(paddusw, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xdd, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xdd, kOperands, kNothing, kReadsFirst }) \
    I(paddw, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xfd, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xfd, kOperands, kNothing, kReadsFirst }) \
    I(pand, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xdb, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xdb, kOperands, kNothing, kReadsFirst }) \
    I(pandn, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xdf, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xdf, kOperands, kNothing, kReadsFirst }) \
    I(pavgb, { { kMmx, kMmxRm64, kNone }, kEscape | 0xe0, kOperands, kNothing, kReadsFirst }) \
    I(pcmpeqb, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0x74, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0x74, kOperands, kNothing, kReadsFirst }) \
    I(pcmpeqd, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0x76, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0x76, kOperands, kNothing, kReadsFirst }) \
    I(pcmpeqw, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0x75, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0x75, kOperands, kNothing, kReadsFirst }) \
    I(pcmpgtb, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0x64, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0x64, kOperands, kNothing, kReadsFirst }) \
    I(pcmpgtd, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0x66, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0x66, kOperands, kNothing, kReadsFirst }) \
    I(pcmpgtw, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0x65, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0x65, kOperands, kNothing, kReadsFirst }) \
    I(pextrw, { { kReg32, kMmx, kImm8 }, kEscape | 0xc5, kOperands, kByteValue, kWritesFirst }) \
    I(pinsrw, { { kMmx, kRm16, kImm8 }, kEscape | 0xc4, kOperands, kByteValue, kReadsFirst }) \
    I(pmaddwd, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xf5, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xf5, kOperands, kNothing, kReadsFirst }) \
    I(pmaxsw, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xee, kOperands, kNothing, kReadsFirst }, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xee, kOperands, kNothing, kReadsFirst }) \
    I(pmaxub, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xde, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xde, kOperands, kNothing, kReadsFirst }) \
    I(pminsw, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xea, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xea, kOperands, kNothing, kReadsFirst }) \
    I(pminub, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xda, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xda, kOperands, kNothing, kReadsFirst }) \
    I(pmovmskb, \
        { { kReg32, kMmx, kNone }, kEscape | 0xd7, kOperands, kNothing, kWritesFirst }, \
        { { kReg32, kXmm, kNone }, k66 | kEscape | 0xd7, kOperands, kNothing, kWritesFirst }) \
    I(pmulhuw, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xe4, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xe4, kOperands, kNothing, kReadsFirst }) \
    I(pmulhw, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xe5, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xe5, kOperands, kNothing, kReadsFirst }) \
    I(pmullw, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xd5, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xd5, kOperands, kNothing, kReadsFirst }) \
    I(pmuludq, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xf4, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xf4, kOperands, kNothing, kReadsFirst }) \
    I(pop, \
        { { kReg32, kNone, kNone }, 0x58, kCodeWithRegister, kNothing, kWritesFirst }, \
        { { kReg64, kNone, kNone }, kWide | 0x58, kCodeWithRegister, kNothing, kWritesFirst }) \
    I(por, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xeb, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xeb, kOperands, kNothing, kReadsFirst }) \
    I(pshufd, { { kXmm, kRm128, kImm8 }, k66 | kEscape | 0x70, kOperands, kByteValue, kWritesFirst }) \
    I(pshufhw, { { kXmm, kRm128, kImm8 }, kF3 | kEscape | 0x70, kOperands, kByteValue, kReadsFirst }) \
    I(pshuflw, { { kXmm, kRm128, kImm8 }, kF2 | kEscape | 0x70, kOperands, kByteValue, kReadsFirst }) \
    I(pshufw, { { kMmx, kMmxRm64, kImm8 }, kEscape | 0x70, kOperands, kByteValue, kWritesFirst }) \
    I(pslld, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xf2, kOperands, kNothing, kReadsFirst }, \
        { { kMmx, kImm8, kNone }, kEscape | 6 * kDigit | 0x72, kOperands, kByteValue, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xf2, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kImm8, kNone }, k66 | kEscape | 6 * kDigit | 0x72, kOperands, kByteValue, kReadsFirst }) \
    I(pslldq, { { kXmm, kImm8, kNone }, k66 | kEscape | 7 * kDigit | 0x73, kOperands, kByteValue, kReadsFirst }) \
    I(psllq, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xf3, kOperands, kNothing, kReadsFirst }, \
        { { kMmx, kImm8, kNone }, kEscape | 6 * kDigit | 0x73, kOperands, kByteValue, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xf3, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kImm8, kNone }, k66 | kEscape | 6 * kDigit | 0x73, kOperands, kByteValue, kReadsFirst }) \
    I(psllw, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xf1, kOperands, kNothing, kReadsFirst }, \
        { { kMmx, kImm8, kNone }, kEscape | 6 * kDigit | 0x71, kOperands, kByteValue, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xf1, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kImm8, kNone }, k66 | kEscape | 6 * kDigit | 0x71, kOperands, kByteValue, kReadsFirst }) \
    I(psrad, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xe2, kOperands, kNothing, kReadsFirst }, \
        { { kMmx, kImm8, kNone }, kEscape | 4 * kDigit | 0x72, kOperands, kByteValue, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xe2, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kImm8, kNone }, k66 | kEscape | 4 * kDigit | 0x72, kOperands, kByteValue, kReadsFirst }) \
    I(psraw, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xe1, kOperands, kNothing, kReadsFirst }, \
        { { kMmx, kImm8, kNone }, kEscape | 4 * kDigit | 0x71, kOperands, kByteValue, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xe1, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kImm8, kNone }, k66 | kEscape | 4 * kDigit | 0x71, kOperands, kByteValue, kReadsFirst }) \
    I(psrld, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xd2, kOperands, kNothing, kReadsFirst }, \
        { { kMmx, kImm8, kNone }, kEscape | 2 * kDigit | 0x72, kOperands, kByteValue, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xd2, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kImm8, kNone }, k66 | kEscape | 2 * kDigit | 0x72, kOperands, kByteValue, kReadsFirst }) \
    I(psrldq, { { kXmm, kImm8, kNone }, k66 | kEscape | 3 * kDigit | 0x73, kOperands, kByteValue, kReadsFirst }) \
    I(psrlq, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xd3, kOperands, kNothing, kReadsFirst }, \
        { { kMmx, kImm8, kNone }, kEscape | 2 * kDigit | 0x73, kOperands, kByteValue, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xd3, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kImm8, kNone }, k66 | kEscape | 2 * kDigit | 0x73, kOperands, kByteValue, kReadsFirst }) \
    I(psrlw, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xd1, kOperands, kNothing, kReadsFirst }, \
        { { kMmx, kImm8, kNone }, kEscape | 2 * kDigit | 0x71, kOperands, kByteValue, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xd1, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kImm8, kNone }, k66 | kEscape | 2 * kDigit | 0x71, kOperands, kByteValue, kReadsFirst }) \
    I(psubb, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xf8, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xf8, kOperands, kNothing, kReadsFirst }) \
    I(psubd, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xfa, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xfa, kOperands, kNothing, kReadsFirst }) \
    I(psubq, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xfb, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xfb, kOperands, kNothing, kReadsFirst }) \
    I(psubsb, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xe8, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xe8, kOperands, kNothing, kReadsFirst }) \
    I(psubsw, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xe9, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xe9, kOperands, kNothing, kReadsFirst }) \
    I(psubusb, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xd8, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xd8, kOperands, kNothing, kReadsFirst }) \
    I(psubusw, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xd9, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xd9, kOperands, kNothing, kReadsFirst }) \
    I(psubw, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xf9, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xf9, kOperands, kNothing, kReadsFirst }) \
    I(punpckhbw, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0x68, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0x68, kOperands, kNothing, kReadsFirst }) \
    I(punpckhdq, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0x6a, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0x6a, kOperands, kNothing, kReadsFirst }) \
    I(punpckhqdq, { { kXmm, kRm128, kNone }, k66 | kEscape | 0x6d, kOperands, kNothing, kReadsFirst }) \
    I(punpckhwd, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0x69, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0x69, kOperands, kNothing, kReadsFirst }) \
    I(punpcklbw, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0x60, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0x60, kOperands, kNothing, kReadsFirst }) \
    I(punpckldq, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0x62, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0x62, kOperands, kNothing, kReadsFirst }) \
    I(punpcklqdq, { { kXmm, kRm128, kNone }, k66 | kEscape | 0x6c, kOperands, kNothing, kReadsFirst }) \
    I(punpcklwd, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0x61, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0x61, kOperands, kNothing, kReadsFirst }) \
    I(push, \
        { { kReg32, kNone, kNone }, 0x50, kCodeWithRegister, kNothing, kReadsFirst }, \
        { { kReg64, kNone, kNone }, kWide | 0x50, kCodeWithRegister, kNothing, kReadsFirst }) \
    I(pxor, \
        { { kMmx, kMmxRm64, kNone }, kEscape | 0xef, kOperands, kNothing, kReadsFirst }, \
        { { kXmm, kRm128, kNone }, k66 | kEscape | 0xef, kOperands, kNothing, kReadsFirst }) \
    I(rcpps, { { kXmm, kRm128, kNone }, kEscape | 0x53, kOperands, kNothing, kWritesFirst }) \
    I(rcpss, { { kXmm, kXmmRm32, kNone }, kF3 | kEscape | 0x53, kOperands, kNothing, kReadsFirst }) \
    I(ret, { { kNone, kNone, kNone }, 0xc3, kCode, kNothing, kReadsFirst }) \
    I(rsqrtps, { { kXmm, kRm128, kNone }, kEscape | 0x52, kOperands, kNothing, kWritesFirst }) \
    I(rsqrtss, { { kXmm, kXmmRm32, kNone }, kF3 | kEscape | 0x52, kOperands, kNothing, kReadsFirst }) \
    I(sahf, { { kNone, kNone, kNone }, 0x9e, kCode, kNothing, kReadsFirst }) \
    I(sar, { { kRm32, kImm8, kNone }, 7 * kDigit | 0xc1, kOperands, kByteValue, kReadsFirst }) \
    I(shl, \
        { { kRm32, kImm8, kNone }, 4 * kDigit | 0xc1, kOperands, kByteValue, kReadsFirst }, \
        { { kRm64, kImm8, kNone }, kWide | 4 * kDigit | 0xc1, kOperands, kByteValue, kReadsFirst }) \
    I(shr, { { kRm32, kImm8, kNone }, 5 * kDigit | 0xc1, kOperands, kByteValue, kReadsFirst }) \
    I(shufps, { { kXmm, kRm128, kImm8 }, kEscape | 0xc6, kOperands, kByteValue, kReadsFirst }) \
    I(sqrtps, { { kXmm, kRm128, kNone }, kEscape | 0x51, kOperands, kNothing, kWritesFirst }) \
    I(sqrtss, { { kXmm, kXmmRm32, kNone }, kF3 | kEscape | 0x51, kOperands, kNothing, kReadsFirst }) \
    I(sub, \
        { { kReg32, kRm32, kNone }, 0x2b, kOperands, kNothing, kReadsFirst }, \
        { { kRm32, kImm32, kNone }, 5 * kDigit | 0x81, kOperands, kValue, kReadsFirst }, \
        { { kRm64, kImm32, kNone }, kWide | 5 * kDigit | 0x81, kOperands, kValue, kReadsFirst }) \
    I(subps, { { kXmm, kRm128, kNone }, kEscape | 0x5c, kOperands, kNothing, kReadsFirst }) \
    I(subss, { { kXmm, kXmmRm32, kNone }, kF3 | kEscape | 0x5c, kOperands, kNothing, kReadsFirst }) \
    I(test, { { kRm32, kReg32, kNone }, 0x85, kOperands, kNothing, kReadsFirst }) \
    I(unpckhps, { { kXmm, kRm128, kNone }, kEscape | 0x15, kOperands, kNothing, kReadsFirst }) \
    I(unpcklps, { { kXmm, kRm128, kNone }, kEscape | 0x14, kOperands, kNothing, kReadsFirst }) \
    I(xor_, \
        { { kReg32, kRm32, kNone }, 0x33, kOperands, kNothing, kReadsFirst }, \
        { { kRm32, kImm32, kNone }, 6 * kDigit | 0x81, kOperands, kValue, kReadsFirst }) \
    I(xorps, { { kXmm, kRm128, kNone }, kEscape | 0x57, kOperands, kNothing, kReadsFirst })
// clang-format on
