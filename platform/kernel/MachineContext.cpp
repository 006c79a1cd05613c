#include "platform/kernel/MachineContext.h"

#include <cstring>

void FillContext(const ucontext_t& registers, CONTEXT& context)
{
    context = {};
    const greg_t* values = registers.uc_mcontext.gregs;
    const struct {
        ULONGLONG CONTEXT::*to;
        int from;
    } kRegisters[] = {
        { &CONTEXT::Rax, REG_RAX },
        { &CONTEXT::Rcx, REG_RCX },
        { &CONTEXT::Rdx, REG_RDX },
        { &CONTEXT::Rbx, REG_RBX },
        { &CONTEXT::Rsp, REG_RSP },
        { &CONTEXT::Rbp, REG_RBP },
        { &CONTEXT::Rsi, REG_RSI },
        { &CONTEXT::Rdi, REG_RDI },
        { &CONTEXT::R8, REG_R8 },
        { &CONTEXT::R9, REG_R9 },
        { &CONTEXT::R10, REG_R10 },
        { &CONTEXT::R11, REG_R11 },
        { &CONTEXT::R12, REG_R12 },
        { &CONTEXT::R13, REG_R13 },
        { &CONTEXT::R14, REG_R14 },
        { &CONTEXT::R15, REG_R15 },
        { &CONTEXT::Rip, REG_RIP },
    };
    for (const auto& each : kRegisters)
        context.*each.to = ULONGLONG(values[each.from]);
    context.ContextFlags = CONTEXT_AMD64_FULL;
    context.EFlags = DWORD(values[REG_EFL]);
    context.SegCs = WORD(values[REG_CSGSFS]);
    context.SegGs = WORD(values[REG_CSGSFS] >> 16);
    context.SegFs = WORD(values[REG_CSGSFS] >> 32);
    if (const fpregset_t floats = registers.uc_mcontext.fpregs) {
        static_assert(sizeof *floats == sizeof context.FltSave);
        context.MxCsr = floats->mxcsr;
        memcpy(context.FltSave, floats, sizeof context.FltSave);
    }
}
