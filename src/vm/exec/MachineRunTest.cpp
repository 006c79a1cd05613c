#include "scripts/tests/ScriptMachine.h"
#include "tools/scriptc/TestScript.h"
#include "tools/testkit/HeapTest.h"
#include "vmlib/NativeBinding.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <thread>

// Programs with their expected output beside them.
class MachineRunTest : public HeapTest {
protected:
    void expectOutput(const std::string& path, uint32_t collectEvery, bool preparesEagerly)
    {
        SCOPED_TRACE(path);
        TestScript script;
        ASSERT_TRUE(script.Read(path));
        const std::vector<uint8_t> block = CompileForMachine(path, script.files.back().text);
        Collector collector; // serves one machine
        CollectorEntryScope scope(&collector);
        const auto level = script.options.find("level");
        ScriptMachine machine(
            &collector, level == script.options.end() ? kNewestCompatibilityLevel : std::stoi(level->second));
        machine.core()->settings.prepareEagerly = preparesEagerly;
        memoryTest.collectEvery = collectEvery;
        const std::string output = machine.run(block);
        memoryTest.collectEvery = 0;
        EXPECT_EQ(output, script.output);
    }
};

TEST_F(MachineRunTest, ProgramsWriteWhatTheyShould)
{
    std::vector<std::string> files { "scripts/tests/language/Classes.sl3" };
    for (const char* const folder : { "scripts/tests/machine", "scripts/tests/builtin" }) {
        for (const auto& entry : std::filesystem::directory_iterator(folder))
            files.push_back(entry.path().string());
    }
    std::sort(files.begin(), files.end());
    for (const std::string& file : files) {
        expectOutput(file, 0, false);
        expectOutput(file, 100, false);
        expectOutput(file, 0, true);
    }
}

TEST_F(MachineRunTest, ProgramsCanBeInterrupted)
{
    Collector collector;
    CollectorEntryScope scope(&collector);
    ScriptMachine machine(&collector);
    for (const char* const program : {
             "while (true) { }",
             "function tree(n:int):int { return n == 0 ? 0 : tree(n - 1) + tree(n - 1); } tree(100);", // no loop at all
             "const o:Object = {}; for (var i:int = 0;; i++) o.x = i;",
         }) {
        const std::vector<uint8_t> block = CompileForMachine("endless.sl3", program);
        std::atomic<bool> hasEnded = false;
        std::thread watch([&] {
            while (!hasEnded) { // a request that comes before the program is forgotten
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
                machine.core()->requestInterrupt(1);
            }
        });
        EXPECT_EQ(machine.run(block), "Error: Error #1502\n") << program;
        hasEnded = true;
        watch.join();
    }
}
