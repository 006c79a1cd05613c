#include "tools/scriptc/Compiler.h"

#include "tools/scriptc/AbcReader.h"
#include "tools/scriptc/BlockWriter.h"
#include "tools/scriptc/Checker.h"
#include "tools/scriptc/Imports.h"
#include "tools/scriptc/MovieClass.h"
#include "tools/scriptc/NativeWriter.h"
#include "tools/scriptc/Parser.h"

using namespace scriptc;

CompileResult CompileSL3(std::span<const ScriptFile> files, const CompileOptions& options)
{
    CompileResult result;
    if (files.empty()) {
        result.messages = "there are no files to compile\n";
        return result;
    }
    World world;
    Messages messages(options.warningsAreErrors);
    const bool isEmbedded = !options.embeddedName.empty();
    // Content has internal names in the unnamed package, too, and those found first would win.
    if (isEmbedded)
        world.GetPackage("")->internalNs = world.GetNamespace(NamespaceKind::Internal, options.embeddedName);

    std::deque<ImportedBlock> imports; // the world refers to their text
    for (size_t i = 0; i < options.imports.size(); i++) {
        ImportedBlock& block = imports.emplace_back();
        std::string error;
        if (!ReadAbc(options.imports[i], block.file, error)) {
            result.messages = "an imported block can't be read: " + error + "\n";
            return result;
        }
        if (i < options.importNames.size())
            block.name = options.importNames[i];
        ImportBlock(world, block, !isEmbedded);
    }

    std::deque<Source> sources;
    std::vector<std::vector<FileNode*>> scripts;
    for (const ScriptFile& file : files) {
        const Source& source = sources.emplace_back(file.name, file.text, int(sources.size()));
        if (scripts.empty() || !file.joinsPrevious)
            scripts.emplace_back();
        scripts.back().push_back(ParseFile(source, world.words, world.arena, messages, options.errors));
    }
    Declarer declarer(world, messages, isEmbedded);
    if (!messages.HasErrors()) {
        declarer.Declare(scripts);
        if (const ClassInfo* const first
            = options.isMovie ? FindMovieClass(world, *scripts.back().back(), messages) : nullptr)
            result.movieClass = first->fullName;
        Checker checker(world, messages, declarer);
        for (const auto& script : world.scripts)
            checker.CheckScript(*script);
    }
    if (!messages.HasErrors()) {
        BlockWriter writer(world, declarer.classes, isEmbedded);
        writer.tellsLines = options.tellsLines;
        const std::string fault = writer.Write();
        if (fault.empty())
            result.code = WriteAbc(writer.abc.file);
        else
            messages.Error(sources[0], 0, "the compiler made a mistake in " + fault);
        if (isEmbedded && fault.empty())
            result.natives = WriteNatives(world, declarer.classes, writer.abc.file, result.code, options, messages);
    }
    result.ok = !messages.HasErrors();
    result.messages = messages.Format();
    return result;
}
