#pragma once

#include "tools/scriptc/ScriptList.h"

// For tests: the built-in classes compiled in memory, and content compiled against
// them. Runs in the project's root.

inline const CompileResult& BuiltinBlock()
{
    static const CompileResult block = [] {
        std::vector<ScriptFile> files;
        std::string missing;
        if (!ReadScriptList("scripts/builtin/sources.txt", files, missing))
            return CompileResult { .messages = "can't read " + missing };
        CompileOptions options;
        options.embeddedName = "Builtin";
        options.nativeFolder = "vmlib";
        options.sourceRoot = "scripts/builtin";
        options.warningsAreErrors = true;
        return CompileSL3(files, options);
    }();
    return block;
}

inline CompileResult CompileContent(std::span<const ScriptFile> files)
{
    CompileOptions options;
    options.imports.push_back(BuiltinBlock().code);
    return CompileSL3(files, options);
}
