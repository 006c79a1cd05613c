#pragma once

#include "tools/scriptc/Compiler.h"

#include <map>

// A script that is a test: a program with what is expected of it in its comments.
//
//   trace([3, 1, 2].sort());        //= 1,2,3      a line of its output
//   trace(nothing);                 //? there is no 'nothing'
//   //! level=2                     on the first line: options of the run
//
// Name.out beside Name.sl3 holds the output where the order in the file doesn't fit.
// Files in the folder Name/ are compiled before the test. With a "//?" the script is
// only compiled, and each of its messages must be expected on its line.
struct TestScript {
    struct Message {
        int line;
        std::string text; // a part of it
    };

    std::vector<ScriptFile> files; // the last is the test itself
    std::string output;            // each line ends with "\n"
    std::vector<Message> messages;
    std::map<std::string, std::string> options;

    bool IsOnlyCompiled() const { return !messages.empty(); }

    // Reads the test from a path below the working folder; false when there is none.
    bool Read(const std::string& path);

    // What is wrong with the compiler's messages; empty when nothing is.
    std::string CompareMessages(const std::string& compiled) const;
};
