#include "tools/scriptc/Compiler.h"

CompileResult CompileActions(std::span<const ScriptFile>, int)
{
    return { {}, {}, "not yet\n", false };
}
