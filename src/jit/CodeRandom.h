#pragma once

#include "jit/X86Assembler.h"

// Numbers that content can't foresee, for what makes each compilation a different one.
class CodeRandom final : public X86Assembler::RandomSource {
public:
    static CodeRandom& get();

    uint32_t random(uint32_t limit) override; // below the limit; 0 for a limit of 0

private:
    CodeRandom();

    uint64_t m_state;
};
