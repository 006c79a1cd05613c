#include "scripts/tests/ScriptMachine.h"
#include "tools/scriptc/TestScript.h"
#include "tools/testkit/HeapTest.h"
#include "vm/exec/MethodEntries.h"

#include <algorithm>
#include <filesystem>

// Programs with their expected output beside them: each file of the language, of the
// built-in classes and of the machine is a test, such as Programs/ScriptTest.Run/builtin_XML.
class ScriptTest : public HeapTest, public testing::WithParamInterface<std::string> {
protected:
    struct Way {
        const char* name;
        uint32_t collectEvery; // so many allocations; 0: as usual
        JitMode mode;
    };

    std::string run(const std::vector<uint8_t>& program, const Way& way, int level)
    {
        Collector collector; // serves one machine
        CollectorEntryScope scope(&collector);
        ScriptMachine machine(&collector, level, way.mode);
        machine.core()->settings.jitFlags |= kCompilesLate; // in the default mode
        memoryTest.collectEvery = way.collectEvery;
        const std::string output = machine.run(program);
        memoryTest.collectEvery = 0;
        return output;
    }
};

TEST_P(ScriptTest, Run)
{
    TestScript script;
    ASSERT_TRUE(script.Read(GetParam()));
    CompileOptions options;
    options.imports = MachineBlocks();
    options.tellsLines = script.options.contains("lines");
    const CompileResult program = CompileSL3(script.files, options);
    ASSERT_TRUE(program.ok) << program.messages;
    const auto level = script.options.find("level");
    using enum JitMode;
    for (const Way way :
        { Way { "plain", 0, InterpretAll }, { "collecting", 100, InterpretAll }, { "compiled", 0, CompileAll },
            { "compiled and collecting", 100, CompileAll }, { "compiled later", 100, Default } }) {
        SCOPED_TRACE(way.name);
        EXPECT_EQ(run(program.code, way,
                      level == script.options.end() ? kNewestCompatibilityLevel : std::stoi(level->second)),
            script.output);
    }
}

static std::vector<std::string> ProgramFiles()
{
    std::vector<std::string> files;
    for (const char* const folder : { "language", "builtin", "machine" }) {
        for (const auto& entry : std::filesystem::directory_iterator(std::string("scripts/tests/") + folder)) {
            TestScript script;
            if (entry.path().extension() == ".sl3" && script.Read(entry.path().string()) && !script.IsOnlyCompiled())
                files.push_back(entry.path().string());
        }
    }
    std::sort(files.begin(), files.end());
    return files;
}

INSTANTIATE_TEST_SUITE_P(Programs, ScriptTest, testing::ValuesIn(ProgramFiles()), [](const auto& info) {
    const std::filesystem::path path(info.param);
    return path.parent_path().filename().string() + "_" + path.stem().string();
});
