// Files of shared objects that two programs use at once.

#include "rtmp/shared/SharedObjectFiles.h"
#include "scriptapi/MoviePlayer.h"

#include <string>

TEST(SavedData, ObjectsThatWriteThemselvesAreJoined)
{
    const std::string game = R"(
import zyrel.net.*;
import zyrel.utils.*;
class Purse implements IExternalizable {
    public var coins:int;
    public function writeExternal(output:IDataOutput):void { output.writeInt(coins); }
    public function readExternal(input:IDataInput):void { coins = input.readInt(); }
}
registerClassAlias("Purse", Purse);
function purse(coins:int):Purse { const made:Purse = new Purse(); made.coins = coins; return made; }
const saved:SharedObject = SharedObject.getLocal("joined", "/"), data:Object = saved.data;
)";
    const auto play = [&](const char* text, const auto& then) {
        MoviePlayer player;
        const std::string traces = player.Run((game + text).c_str());
        SharedObjectFiles files(*player.player->GetFileSystem());
        then(files, SharedObjectFiles::PathFor(*player.player->RootMovie()->context, "joined", "/", false));
        player.player->movies.RunUnloadServices(nullptr); // which write what has changed
        return traces;
    };
    std::string theirs;
    play("data.a = purse(1); data.b = purse(6); data.c = 3; data.d = 7; saved.flush();",
        [&](SharedObjectFiles& files, const std::string& path) { files.Read(path, theirs); });
    play("data.b = purse(2); delete data.d; saved.flush(); data.a = purse(5); delete data.c;",
        [&](SharedObjectFiles& files, const std::string& path) { files.Write(path, theirs); });
    EXPECT_EQ(play("trace(data.a.coins, data.b.coins, data.c, data.d); saved.clear();", [](auto&, const auto&) {}),
        "5 6 undefined 7\n");
}

TEST(SavedData, AGetterThatThrowsLosesNothingElse)
{
    const std::string game = R"(
import zyrel.net.*;
class Settings {
    public var volume:int;
    public function get room():String { throw new Error("There is none yet."); }
    public function set room(name:String):void { }
}
registerClassAlias("Settings", Settings);
const saved:SharedObject = SharedObject.getLocal("settings", "/"), settings:Settings = new Settings();
)";
    const auto play = [&](const char* text) {
        MoviePlayer player;
        return player.Run((game + text).c_str());
    };
    for (const std::string encoding : { "0", "3" }) {
        EXPECT_EQ(play(("saved.objectEncoding = " + encoding
                      + "; settings.volume = 7; saved.data.list = [settings]; trace(saved.flush());")
                           .c_str()),
            "Error: There is none yet.\nflushed\n");
        EXPECT_EQ(
            play("trace(saved.data.list[0].volume, saved.objectEncoding); saved.clear();"), "7 " + encoding + "\n");
    }
}
