#pragma once

#include <string>
#include <sys/types.h>
#include <vector>

// Starts programs that open what strangers have written. In a cell of its own such a program reads the system's files,
// and of all others only those that it is given. It has nothing else of the user's, no network and no other program.

struct ProgramCell {
    std::vector<std::string> arguments; // the program first, by its path
    std::string folder;                 // with what it works on, and where it writes; "cell" in it is taken
    std::vector<std::string> seen; // further files and folders that it may read; those that don't exist don't matter
};

// Its process, with which all that it starts ends; -1 where the machine allows no cell.
pid_t StartInCell(const ProgramCell& cell);
