#pragma once

#include "tools/scriptc/Ast.h"
#include "tools/scriptc/Compiler.h"

namespace scriptc {

// The syntax tree of a file. What can't be read is reported and left out, so the
// tree is whole in any case.
FileNode* ParseFile(
    const Source& source, WordTable& words, Arena& arena, Messages& messages, const ScriptErrors& errors);

// Deeper nesting of expressions, statements and functions is an error: every
// later step walks the tree by recursion.
constexpr int kMaxNesting = 250;

} // namespace scriptc
