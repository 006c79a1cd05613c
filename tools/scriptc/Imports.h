#pragma once

#include "tools/scriptc/Definitions.h"

namespace scriptc {

struct ImportedBlock {
    std::string_view name; // of an embedded block, for the native types of its classes
    AbcFile file;
};

// Enters the definitions of a compiled block into the world, in the order in which
// blocks build on each other. Content doesn't see what no movie knows.
void ImportBlock(World& world, const ImportedBlock& block, bool forContent);

// Cuts the version mark off a namespace's URI; 0 when it has none.
int TakeVersionMark(std::string_view& uri);
std::string MakeVersionMark(int version);

} // namespace scriptc
