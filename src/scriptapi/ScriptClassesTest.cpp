// Programs with their expected output beside them: each file of scripts/tests/player is a
// test. A first line "//! class=Name" makes that class the movie's own, "//! frames=N" lets
// it play for longer, "//! swf=N" says its version.

#include "memory/Instead.h"
#include "scriptapi/MoviePlayer.h"
#include "tools/scriptc/TestScript.h"

#include <algorithm>
#include <filesystem>
#include <tuple>

namespace {

class ScriptClasses : public testing::TestWithParam<std::tuple<std::string, TestWindow>> { };

// Scripts get the same numbers in every window.
TEST_P(ScriptClasses, Run)
{
    const Instead<TestWindow> window(TestWindow::Current(), std::get<1>(GetParam()));
    TestScript script;
    ASSERT_TRUE(script.Read(std::get<0>(GetParam())));
    const auto option = [&](const char* name, const char* otherwise) {
        const auto given = script.options.find(name);
        return given == script.options.end() ? std::string(otherwise) : given->second;
    };
    const std::string className = option("class", "");
    MoviePlayer player;
    EXPECT_EQ(player.Run(MoviePlayer::Compile(script.files), className.empty() ? nullptr : className.c_str(),
                  std::stoi(option("frames", "3")), std::stoi(option("swf", "15"))),
        script.output);
}

std::vector<std::string> ProgramFiles()
{
    std::vector<std::string> files;
    for (const auto& entry : std::filesystem::directory_iterator("scripts/tests/player")) {
        if (entry.path().extension() == ".sl3")
            files.push_back(entry.path().string());
    }
    std::sort(files.begin(), files.end());
    return files;
}

std::string NameOfRun(const testing::TestParamInfo<ScriptClasses::ParamType>& info)
{
    const auto& [file, window] = info.param;
    return std::filesystem::path(file).stem().string() + (window.IsAsStage() ? "" : "Letterboxed");
}

INSTANTIATE_TEST_SUITE_P(Player, ScriptClasses,
    testing::Combine(testing::ValuesIn(ProgramFiles()), testing::Values(TestWindow(), TestWindow { 1.5, 20 })),
    NameOfRun);

} // namespace
