// Programs with their expected output beside them: each file of scripts/tests/player is a
// test. A first line "//! class=Name" makes that class the movie's own, "//! frames=N" lets
// it play for longer, "//! swf=N" says its version.

#include "scriptapi/MoviePlayer.h"
#include "tools/scriptc/TestScript.h"

#include <algorithm>
#include <filesystem>

namespace {

class ScriptClasses : public testing::TestWithParam<std::string> { };

TEST_P(ScriptClasses, Run)
{
    TestScript script;
    ASSERT_TRUE(script.Read(GetParam()));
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

INSTANTIATE_TEST_SUITE_P(Player, ScriptClasses, testing::ValuesIn(ProgramFiles()),
    [](const auto& info) { return std::filesystem::path(info.param).stem().string(); });

} // namespace
