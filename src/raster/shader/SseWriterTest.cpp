#include "raster/shader/SseWriter.h"

#include <cstdio>
#include <cstdlib>
#include <gtest/gtest.h>
#include <string>
#include <unistd.h>

// What a disassembler reads, one instruction a line, with single spaces.
static std::string Disassemble(const std::vector<uint8_t>& code)
{
    char name[] = "/tmp/shadercodeXXXXXX";
    const int file = mkstemp(name);
    if (file < 0 || write(file, code.data(), code.size()) != ssize_t(code.size()))
        return "no file";
    close(file);
    const std::string command = std::string("objdump -D -b binary -m i386:x86-64 -M intel --no-show-raw-insn ") + name;
    std::string text;
    if (FILE* output = popen(command.c_str(), "r")) {
        char line[200];
        while (fgets(line, sizeof line, output)) {
            const char* instruction = strchr(line, '\t');
            if (!instruction)
                continue;
            for (const char* c = instruction + 1; *c; c++) {
                if (*c != ' ' || (c[1] != ' ' && c[1] != '\n'))
                    text.push_back(*c);
            }
        }
        pclose(output);
    }
    unlink(name);
    return text;
}

TEST(SseWriter, WritesWhatADisassemblerReads)
{
    SseWriter code;
    code.Enter();
    code.Slot(SseWriter::kLoad, 0, 1);
    code.Slot(SseWriter::kIntAdd, 7, 0x10000);
    code.Register(SseWriter::kToInt, 1, 2);
    code.Compare(0, 2, SseWriter::kLess);
    code.CompareRegister(3, 4, SseWriter::kNotEqual);
    code.LanesToEdx();
    const size_t jump = code.JumpIfEdxIsZero();
    code.SetRdi(reinterpret_cast<void*>(0x12345678));
    code.SetRsi(reinterpret_cast<void*>(0x123456789a));
    code.Call(reinterpret_cast<void (*)()>(0x1234));
    code.Land(jump);
    code.Slot(SseWriter::kStore, 0, 3);
    code.Leave();
    EXPECT_EQ(Disassemble(code.Bytes()), R"(push rbp
mov rbp,rsp
push r14
sub rsp,0x8
mov r14,rdi
movaps xmm0,XMMWORD PTR [r14d+0x10]
paddd xmm7,XMMWORD PTR [r14d+0x100000]
cvtps2dq xmm1,xmm2
cmpltps xmm0,XMMWORD PTR [r14d+0x20]
cmpneqps xmm3,xmm4
movmskps edx,xmm0
test edx,edx
je 0x5d
movabs rdi,0x12345678
movabs rsi,0x123456789a
movabs rax,0x1234
call rax
movaps XMMWORD PTR [r14d+0x30],xmm0
add rsp,0x8
pop r14
pop rbp
ret
)");
}
