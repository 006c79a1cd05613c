#pragma once

#include "tools/scriptc/Compiler.h"
#include "tools/scriptc/Definitions.h"

namespace scriptc {

// Writes the C++ that binds native members to their functions:
//
//   <Name>/Ids.h                 numbers of classes and methods, URIs of namespaces
//   <Name>/NativeTypes.h         includes every native type of the block
//   <Name>/Abc.cpp               the block and its tables
//   <Name>/slots/<folder>.h      variables declared in script, as structs
//   <Name>/natives/<folder>.cpp  thunks and creation procedures
//
// A folder is that of the sources below the block's, with dots; "main" for the
// block's own and for what lies elsewhere. A native member without C++ side doesn't compile.
//
// Where a header for it is given (--callers), each native says who may call it, by a mark of
// its own or of its class, and the thunks ask there before they call:
//
//   [native(cls="MouseClass", methods="auto", callers="anybody")]     all of the class
//   [native(callers="owner")]                                         one of them
//   [native(callers="owner", refusal="NotOwnerOfSl3Root")]    the ScriptError that others get; "none": nothing
//                                                happens, and the result is 0, false or null
std::vector<GeneratedFile> WriteNatives(const World& world, const std::vector<ClassInfo*>& classes, const AbcFile& file,
    const std::vector<uint8_t>& block, const CompileOptions& options, Messages& messages);

// The folder of a source as it stands in file names.
std::string NativeFolder(std::string_view sourceRoot, std::string_view source);

} // namespace scriptc
