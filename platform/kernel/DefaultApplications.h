#pragma once

#include <string>

// The command line that opens an address of the scheme with the user's default
// application: "program" "%1". Empty when there is none. For http and https only
// a browser counts: a general opener would also run what lies on the disk.
std::u16string DefaultCommandForScheme(const std::string& scheme);

// The full path of a program: of itself when it has one, else from PATH. Empty
// when there is no such program.
std::string FindProgram(const std::string& name);
