// Programs with their expected output beside them: each file of scripts/tests/actions is a
// test, once for each version that its first line names: //! swf=5,6,8

#include "player/script/ScriptMachine.h"
#include "slvm1/ScriptScene.h"

#include <algorithm>
#include <filesystem>
#include <gtest/gtest.h>
#include <sstream>

namespace {

struct Program {
    std::string path;
    int swfVersion;
};

std::vector<Program> Programs()
{
    std::vector<Program> programs;
    for (const auto& entry : std::filesystem::directory_iterator("scripts/tests/actions")) {
        TestScript script;
        const std::string path = entry.path().string();
        if (entry.path().extension() != ".sl2" || !script.Read(path) || script.IsOnlyCompiled())
            continue;
        const auto given = script.options.find("swf");
        std::istringstream versions(given == script.options.end() ? "8" : given->second);
        for (std::string version; std::getline(versions, version, ',');)
            programs.push_back({ path, std::stoi(version) });
    }
    std::sort(programs.begin(), programs.end(), [](const Program& a, const Program& b) {
        return std::pair(a.path, a.swfVersion) < std::pair(b.path, b.swfVersion);
    });
    return programs;
}

class ScriptPrograms : public testing::TestWithParam<Program> { };

TEST_P(ScriptPrograms, Run)
{
    TestScript script;
    ASSERT_TRUE(script.Read(GetParam().path));
    const int version = GetParam().swfVersion;
    ScriptedPlayer player;
    const std::string& text = script.files.back().text;
    if (text.find("\n//@") == text.npos) {
        EXPECT_EQ(player.Run(ScriptedPlayer::Wrap(CompileActions(script.files, version)), version), script.output);
    } else {
        ScriptScene(text, version).Play(player);
        EXPECT_EQ(ScriptedPlayer::TakeTraces(), script.output);
    }
    EXPECT_EQ(player->machine.operands.Count(), 0);
    EXPECT_EQ(player->machine.registers.Count(), 0);
    EXPECT_EQ(player->machine.arguments.Count(), 0);
}

INSTANTIATE_TEST_SUITE_P(Actions, ScriptPrograms, testing::ValuesIn(Programs()), [](const auto& info) {
    return std::filesystem::path(info.param.path).stem().string() + "_" + std::to_string(info.param.swfVersion);
});

} // namespace
