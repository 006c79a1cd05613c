#include "scriptapi/MoviePlayer.h"
#include "tools/scriptc/AbcReader.h"
#include "tools/scriptc/Imports.h"

#include <deque>

namespace {

// All definitions that authors can name, each with its members: "zyrel.geom.Point x y static distance".
std::string OfferedNames()
{
    scriptc::World world;
    std::deque<scriptc::ImportedBlock> blocks; // the world refers to their text
    for (const EmbeddedAbc* const abc : { &kBuiltinAbc, &kPlayerAbc }) {
        std::string error;
        EXPECT_TRUE(scriptc::ReadAbc({ abc->bytes, abc->bytes + abc->length }, blocks.emplace_back().file, error));
        ImportBlock(world, blocks.back(), true);
    }
    std::string names;
    for (const auto& [packageName, package] : world.Packages()) {
        for (const auto& [word, definition] : package.definitions) {
            if (definition->ns != package.publicNs || definition->isHidden || word->text == "undefined")
                continue;
            names += std::string(packageName) + (packageName.empty() ? "" : ".") + std::string(word->text);
            const scriptc::ClassInfo* const info = definition->classInfo;
            for (const scriptc::Member* const member : info ? info->order : std::vector<scriptc::Member*>()) {
                if (member->ns == world.PublicMembers())
                    names += (member->isStatic ? " static " : " ") + std::string(member->name->text);
            }
            names += "\\n";
        }
    }
    return names;
}

TEST(ApiNames, MoviesHaveWhatTheirAuthorsAreOffered)
{
    MoviePlayer player;
    EXPECT_EQ(player.Run((R"(
        import zyrel.utils.*;
        for each (var line:String in ")"
                  + OfferedNames() + R"(".split("\n")) {
            const names:Array = line.split(" "), name:String = names.shift();
            try {
                const definition:* = name ? getDefinitionByName(name) : null;
            } catch (error:ReferenceError) {
                trace(name);
                continue;
            }
            const members:Object = {};
            if (definition is Class) {
                for each (var member:XML in describeType(definition).factory.*)
                    members[member.@name] = true;
            }
            while (names.length > 0) {
                const isStatic:Boolean = names[0] == "static";
                if (isStatic)
                    names.shift();
                if (!(names[0] in (isStatic ? definition : members)))
                    trace(name, names[0]);
                names.shift();
            }
        })")
                             .c_str()),
        "");
}

} // namespace
