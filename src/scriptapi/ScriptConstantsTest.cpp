#include "raster/LayerList.h"
#include "scriptapi/MoviePlayer.h"

#include <string>

namespace {

// scripts/player/display/constants.sl3 repeats the names of raster/LayerList.cpp.
TEST(ScriptConstants, HoldTheNameOfEachBlendMode)
{
    std::string names;
    for (int mode = kBlendNormal; mode < kBlendShader; mode++)
        names += std::string(names.empty() ? "" : ",") + BlendModeName(mode);
    const std::string program = "import zyrel.display.BlendMode; for each (var name:String in '" + names
        + "'.split(',')) if (BlendMode[name.toUpperCase()] != name) trace('BlendMode lacks', name);";
    MoviePlayer player;
    EXPECT_EQ(player.Run(program.c_str()), "");
}

} // namespace
