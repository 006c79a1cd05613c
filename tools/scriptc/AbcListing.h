#pragma once

#include "tools/scriptc/AbcFile.h"

namespace scriptc {

// A block as text: scripts, classes and members, each method with its instructions.
std::string ListAbc(const AbcFile& file);

// The instructions of one method, a line each; those that branches lead to are
// marked with ':' behind their position.
std::string ListCode(const AbcFile& file, const AbcBody& body);

// "package::name", "private Owner::name", a list of namespaces for a name that
// is searched in several.
std::string FormatMultiname(const AbcFile& file, uint32_t index);

} // namespace scriptc
