/*
 * Writes x86-64 machine code to a temporary file, has objdump read it and returns the instructions
 * as text; the list is empty if the file cannot be written.
 */
#pragma once

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <unistd.h>
#include <vector>

// What a disassembler reads, an instruction an element, with single spaces.
inline std::vector<std::string> Disassemble(const uint8_t* code, size_t size)
{
    char name[] = "/tmp/machinecodeXXXXXX";
    const int file = mkstemp(name);
    std::vector<std::string> lines;
    if (file < 0 || write(file, code, size) != ssize_t(size))
        return lines;
    close(file);
    const std::string command = std::string("objdump -D -b binary -m i386:x86-64 -M intel --no-show-raw-insn ") + name;
    if (FILE* output = popen(command.c_str(), "r")) {
        char line[200];
        while (fgets(line, sizeof line, output)) {
            // A tab parts the address from the instruction; headings have none and are skipped.
            const char* instruction = strchr(line, '\t');
            if (!instruction)
                continue;
            std::string& text = lines.emplace_back();
            // Drops objdump's remarks after `#` and squeezes its padding, so `mov    eax,0x1`
            // becomes `mov eax,0x1`.
            for (const char* c = instruction + 1; *c && *c != '\n' && *c != '#'; c++) {
                if (*c != ' ' || (!text.empty() && text.back() != ' '))
                    text.push_back(*c);
            }
            while (text.back() == ' ')
                text.pop_back();
        }
        pclose(output);
    }
    unlink(name);
    return lines;
}
