#pragma once

#include "tools/scriptc/Compiler.h"

// Reads the files of a list of sources: a script a line, several files on a line
// sharing one; '#' begins a comment, paths count from the list's folder. False when
// something can't be read; `missing` says what. A folder stands for all scripts below
// it, sorted by name, each file a script.
bool ReadScriptList(const std::string& list, std::vector<ScriptFile>& files, std::string& missing);

// The names and numbers of a C++ enumeration: lines like "    NotAFunction = 1006,". False when there are none.
bool ReadScriptErrors(const std::string& header, ScriptErrors& errors);

// The whole of a file.
bool ReadTextFile(const std::string& path, std::string& text);

// A path as the files that tell builds of dependencies write it: blanks and what has a meaning there are marked.
std::string NameInDepfile(const std::string& path);
