#pragma once

#include "tools/scriptc/Compiler.h"

// The script that begins a movie, as the last of `files`, behind all others that it needs. These lie beside it or in
// folders below: a file is needed when one that is mentions a name that it defines. False when the script can't be
// read.
bool FindScripts(const std::string& main, std::vector<ScriptFile>& files);
