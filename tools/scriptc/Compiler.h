#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <vector>

// The project's script compiler.

struct ScriptFile {
    std::string name; // for messages
    std::string text;
    bool joinsPrevious = false; // shares the script of the file before it, private names included
};

// The numbers of errors by their names.
using ScriptErrors = std::map<std::string, int, std::less<>>;

struct CompileOptions {
    // Compiled blocks whose definitions the sources use, those that others build on first.
    std::vector<std::vector<uint8_t>> imports;
    bool warningsAreErrors = false;
    bool isMovie = false;    // that begins with the class of the last file's name
    bool tellsLines = false; // errors of the running script name file and line

    // For a block that is part of the program. Its public names get their version
    // marks then, its members may be native, and the C++ that binds those is written.
    std::string embeddedName;             // Builtin, Player
    std::string nativeFolder;             // of its native headers, below src
    std::string callerCheck;              // the header that declares MayCall; empty: everybody may call its natives
    std::string sourceRoot;               // folder of its sources
    std::vector<std::string> importNames; // of the blocks above
    ScriptErrors errors;                  // which its sources write as ScriptError.NAME, never as numbers
};

struct GeneratedFile {
    std::string path; // below the output folder
    std::string text;
};

struct CompileResult {
    std::vector<uint8_t> code;          // an ABC block, or the actions of one tag
    std::vector<GeneratedFile> natives; // of an embedded block
    std::string movieClass;             // that begins it, with its package
    std::string messages;               // "file:line:column: error: text", a line each
    bool ok = false;
};

// Compiles scripts into one block; the last file is its main script.
CompileResult CompileSL3(std::span<const ScriptFile> files, const CompileOptions& options);

// Compiles programs for the first script machine, one behind the other.
CompileResult CompileActions(std::span<const ScriptFile> files, int swfVersion);
