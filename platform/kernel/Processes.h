#pragma once

#include "windef.h"

#include <string>
#include <vector>

struct StartedProcess {
    HANDLE handle;
    DWORD id;
};

// Starts a program with exactly these arguments (the first is its own name): no
// shell reads them, and no descriptor or blocked signal is handed on. An empty
// folder means the current one. False with the last error set.
bool StartProgram(const std::string& program, const std::vector<std::string>& arguments, const std::string& folder,
    char* const* environment, StartedProcess& started);

// Called by ExitProcess() before the process ends.
void SetExitCallback(void (*callback)());

// The file that a command names: a path, or a name looked up beside this program
// and in PATH. Empty with the last error set.
std::string FindCommand(std::u16string_view name);
