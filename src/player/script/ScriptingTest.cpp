// The core under an interpreter: calls, classes, closures, scopes and events.

#include "memory/MemoryStats.h"
#include "player/MovieLevels.h"
#include "player/NodeTree.h"
#include "player/movie/PlaceInfo.h"
#include "player/script/DisplayProperties.h"
#include "player/script/ScriptCalls.h"
#include "player/script/ScriptClasses.h"
#include "player/script/ScriptMachine.h"
#include "player/script/ScriptTargets.h"
#include "player/script/ScriptValues.h"
#include "player/script/ScriptVariables.h"
#include "player/script/ToyInterpreter.h"
#include "tools/moviemaker/MovieMaker.h"
#include "tools/testkit/TestPlayer.h"

#include <gtest/gtest.h>

namespace {

using Register = ActionMaker::Register;

// A player that runs scripts.
struct ScriptedPlayer : ToyInterpreter, TestPlayer {
    ScriptedPlayer()
        : TestPlayer(this)
    {
        ToyInterpreter::player = TestPlayer::player;
    }
    using TestPlayer::operator->;
    CorePlayer& Core() { return *TestPlayer::player; }

    // What one frame with this code traces.
    std::string Run(const ActionMaker& code, int swfVersion = 8)
    {
        MovieMaker movie(swfVersion);
        movie.Actions(code).ShowFrame();
        Load(movie.Finish());
        RunFrames(1);
        return Traces();
    }
};

// twice(f, x): calls f(x) and then f of its result; from native code.
void CallTwice(NativeCallRecord* call)
{
    CorePlayer& player = *call->player;
    CallRequest request;
    request.function = call->arguments[0];
    ScriptValue value = call->arguments[1];
    for (int i = 0; i < 2; i++) {
        const ScriptValue argument = value;
        player.calls.CallFunction(request, &argument, 1, &value);
    }
    call->result = value;
}

TEST(Scripting, FunctionsCallNativesThatCallFunctions)
{
    struct Player : ScriptedPlayer {
        void DefineGlobals(ScriptObject* global) override
        {
            ScriptedPlayer::DefineGlobals(global);
            AddNative(global, "twice", CallTwice);
        }
    } player;
    // outer(x) { return twice(inner, x); }
    const ActionMaker inner = ActionMaker().Push({ Register { 1 }, 3 }).Code(kActionAdd2).Code(kActionReturn);
    const ActionMaker outer = ActionMaker()
                                  .Push({ Register { 1 }, "inner" })
                                  .Code(kActionGetVariable)
                                  .Push({ 2, "twice" })
                                  .Code(kActionCallFunction)
                                  .Code(kActionReturn);
    EXPECT_EQ(player.Run(ActionMaker()
                             .DefineFunction2("inner", 2, 0x2a, { { 1, "x" } }, inner)
                             .DefineFunction2("outer", 2, 0x2a, { { 1, "x" } }, outer)
                             .Push({ 10, 1, "outer" })
                             .Code(kActionCallFunction)
                             .Code(kActionTrace)),
        "16");
    EXPECT_EQ(player->machine.operands.Count(), 0);
    EXPECT_EQ(player->machine.arguments.Count(), 0);
    EXPECT_EQ(player->machine.registers.Count(), 0);
}

TEST(Scripting, DerivedClassesReachWhatTheyOverride)
{
    // Base(x) { this.x = x; }  Base.get() { return this.x; }
    const ActionMaker base = ActionMaker().Push({ Register { 1 }, "x", Register { 2 } }).Code(kActionSetMember);
    const ActionMaker baseGet = ActionMaker().Push({ Register { 1 }, "x" }).Code(kActionGetMember).Code(kActionReturn);
    // Derived(x) { super(x + 1); }  Derived.get() { return super.get() + 100; }
    const ActionMaker derived = ActionMaker()
                                    .Push({ Register { 2 }, 1 })
                                    .Code(kActionAdd2)
                                    .Push({ 1, Register { 1 }, "" })
                                    .Code(kActionCallMethod)
                                    .Code(kActionPop);
    const ActionMaker derivedGet = ActionMaker()
                                       .Push({ 0, Register { 1 }, "get" })
                                       .Code(kActionCallMethod)
                                       .Push(100)
                                       .Code(kActionAdd2)
                                       .Code(kActionReturn);
    const auto prototypeOf = [](const char* name) {
        return ActionMaker().Push(name).Code(kActionGetVariable).Push("prototype").Code(kActionGetMember);
    };
    ActionMaker code;
    const auto add
        = [&](const ActionMaker& more) { code.bytes.insert(code.bytes.end(), more.bytes.begin(), more.bytes.end()); };
    // Flags: 0x29 preloads "this", 0x1a preloads "super"; the other two are suppressed.
    add(ActionMaker().DefineFunction2("Base", 3, 0x29, { { 2, "x" } }, base));
    add(ActionMaker().DefineFunction2("Derived", 3, 0x1a, { { 2, "x" } }, derived));
    add(prototypeOf("Derived").Push("__proto__"));
    add(prototypeOf("Base").Code(kActionSetMember));
    add(prototypeOf("Derived").Push({ "__constructor__", "Base" }).Code(kActionGetVariable).Code(kActionSetMember));
    add(prototypeOf("Base").Push("get").DefineFunction2("", 2, 0x29, {}, baseGet).Code(kActionSetMember));
    add(prototypeOf("Derived").Push("get").DefineFunction2("", 2, 0x1a, {}, derivedGet).Code(kActionSetMember));
    add(ActionMaker().Push({ 0, 7, 1, "Derived" }).Code(kActionNewObject).Push("get").Code(kActionCallMethod));
    add(ActionMaker().Code(kActionTrace));

    ScriptedPlayer player;
    EXPECT_EQ(player.Run(code), "108");
    EXPECT_EQ(player->machine.operands.Count(), 0);
}

TEST(Scripting, ClosuresKeepTheirVariables)
{
    // make() { var count = 10; return function() { return count = count + 1; }; }
    const ActionMaker count = ActionMaker()
                                  .Push({ "count", "count" })
                                  .Code(kActionGetVariable)
                                  .Push(1)
                                  .Code(kActionAdd2)
                                  .Code(kActionSetVariable)
                                  .Push("count")
                                  .Code(kActionGetVariable)
                                  .Code(kActionReturn);
    const ActionMaker make = ActionMaker()
                                 .Push({ "count", 10 })
                                 .Code(kActionDefineLocal)
                                 .DefineFunction2("", 1, 0x2a, {}, count)
                                 .Code(kActionReturn);
    const ActionMaker call = ActionMaker().Push({ 0, "counter" }).Code(kActionCallFunction).Code(kActionTrace);
    MovieMaker movie(8);
    movie
        .Actions(ActionMaker()
                     .DefineFunction2("make", 1, 0x2a, {}, make)
                     .Push({ "counter", 0, "make" })
                     .Code(kActionCallFunction)
                     .Code(kActionSetVariable))
        .ShowFrame();
    movie.Actions(call).ShowFrame();
    movie.Actions(call).ShowFrame();

    ScriptedPlayer player;
    player.Load(movie.Finish());
    for (int frame = 0; frame < 3; frame++) {
        player.RunFrames(1);
        player.collector->CollectNow();
    }
    EXPECT_EQ(player.Traces(), "11 12");
}

// ---- Clips and their events

TEST(Scripting, ClipsStopInTheirFirstFrame)
{
    MovieMaker movie(8);
    TimelineMaker frames(8);
    frames.Actions(ActionMaker().Stop().Trace("clip")).ShowFrame().ShowFrame();
    const int clip = movie.Sprite(frames);
    movie.Export(clip, "clip");
    movie.Actions(ActionMaker().Stop().Trace("movie")).ShowFrame().Place(clip, 1).ShowFrame();

    ScriptedPlayer player;
    ScriptPlayer* root = player.Load(movie.Finish());
    player.RunFrames(3);
    EXPECT_EQ(root->currentFrame, 0);
    PlaceInfo attach;
    attach.flags = PlaceInfo::kByScript;
    attach.definition = root->FindExportedCharacter("clip");
    attach.depth = 0x4000;
    SObject* attached = CreateDisplayObject(player.Core(), root->node, attach);
    player.RunFrames(3);
    EXPECT_EQ(ScriptThread::Of(attached)->currentFrame, 0);
    EXPECT_EQ(player.Traces(), "movie clip");
}

TEST(Scripting, ClipEventsAndFrameActionsTakeTurns)
{
    MovieMaker movie(8);
    TimelineMaker frames(8);
    frames.Actions(ActionMaker().Trace("frame0")).ShowFrame();
    frames.Actions(ActionMaker().Trace("frame1")).ShowFrame();
    Placement place;
    place.character = movie.Sprite(frames);
    place.clipActions = {
        { 1 << kEventLoad, ActionMaker().Trace("load") },
        { 1 << kEventEnterFrame, ActionMaker().Trace("enterFrame") },
    };
    movie.Place(place).ShowFrame();
    ScriptedPlayer player;
    player.Load(movie.Finish());
    player.RunFrames(1);
    EXPECT_EQ(player.Traces(), "load frame0");
    player.RunFrames(1);
    EXPECT_EQ(player.Traces(), "enterFrame frame1");
}

TEST(Scripting, AClipsPlaceIsFreeWhileItsUnloadHandlerWaits)
{
    MovieMaker movie(8);
    TimelineMaker frames(8);
    frames.ShowFrame();
    Placement place;
    place.depth = 7;
    place.character = movie.Sprite(frames);
    place.clipActions = { { 1 << kEventUnload, ActionMaker().Trace("unload") } };
    const int next = movie.Square(20, 0);
    movie.Place(place).ShowFrame();
    movie.Remove(7).Place(next, 7).ShowFrame();
    ScriptedPlayer player;
    const ScriptPlayer* root = player.Load(movie.Finish());
    player.RunFrames(1);
    EXPECT_EQ(player.Traces(), "");
    player.RunFrames(1);
    EXPECT_EQ(player.Traces(), "unload");
    EXPECT_EQ(player.Children(), "7:2@0,0");
    EXPECT_EQ(root->node->firstChild, root->node->lastChild); // the old one has gone
}

TEST(Scripting, FramesThatSendEachOtherBackAndForthEndForNow)
{
    MovieMaker movie(8);
    movie.Actions(ActionMaker().GotoFrame(1)).ShowFrame();
    movie.Actions(ActionMaker().GotoFrame(0)).ShowFrame();
    ScriptedPlayer player;
    player.Load(movie.Finish());
    player.RunFrames(50);
    player.collector->CollectNow();
    const uint32_t before = MemoryStats::Get().pagesInUse;
    player.RunFrames(500);
    player.collector->CollectNow();
    EXPECT_LE(MemoryStats::Get().pagesInUse, before + 20); // whole blocks
    EXPECT_FALSE(player->machine.scriptsAborted);
}

TEST(Scripting, GoingBackKeepsWhatStoodFromTheStart)
{
    MovieMaker movie(8);
    TimelineMaker frames(8);
    for (int i = 0; i < 10; i++)
        frames.ShowFrame();
    const int clip = movie.Sprite(frames);
    movie.Place(clip, 1, 100, 0).Place(clip, 2, 200, 0).ShowFrame();
    movie.Move(1, 300, 0).Move(2, 400, 0).ShowFrame().ShowFrame();
    TestPlayer player;
    ScriptPlayer* root = player.Load(movie.Finish());
    const SObject* first = root->node->firstChild;
    SObject* second = first->nextSibling;
    player->properties.SetProperty(ScriptThread::Of(second), 0, player->values.MakeNumberValue(25)); // _x
    PlaceInfo attach;
    attach.flags = PlaceInfo::kByScript;
    attach.definition = root->FindCharacter(uint16_t(clip));
    attach.depth = 0x4005;
    const SObject* scripted = CreateDisplayObject(*player.player, root->node, attach);
    player.RunFrames(4);
    EXPECT_EQ(root->currentFrame, 0);
    EXPECT_EQ(player.Children(), "1:1@100,0 2:1@500,0 16389:1@0,0");
    EXPECT_EQ(root->node->firstChild, first);
    EXPECT_EQ(root->node->lastChild, scripted);
    EXPECT_EQ(ScriptThread::Of(first)->currentFrame, 3);
}

TEST(Scripting, CopiesOfAClipLookAndActLikeIt)
{
    MovieMaker movie(8);
    TimelineMaker frames(8);
    frames.ShowFrame();
    Placement place;
    place.character = movie.Sprite(frames);
    place.matrix = TwipsMatrix::Move(100, 200);
    place.clipActions = { { 1 << kEventLoad, ActionMaker().Trace("load") } };
    movie.Place(place).ShowFrame();
    ScriptedPlayer player;
    const ScriptPlayer* root = player.Load(movie.Finish());
    player.RunFrames(1);
    SObject* original = root->node->firstChild;
    original->EnsureDrawCommandBuffer();
    const ScriptThread* copy
        = player->tree.DuplicateClip(ScriptThread::Of(original), player->values.MakeName("copy"), 0x4002, nullptr);
    ASSERT_NE(copy, nullptr);
    EXPECT_EQ(player.Children(), "1:1@100,200 16386:1@100,200");
    EXPECT_NE(copy->node->props->drawCommands, nullptr);
    EXPECT_NE(copy->node->props->drawCommands, original->props->drawCommands);
    player.RunFrames(1);
    EXPECT_EQ(player.Traces(), "load load");
    EXPECT_EQ(player->tree.DuplicateClip(player->RootMovie(), player->values.MakeName("root"), 1, nullptr), nullptr);
}

TEST(Scripting, AnEmptyAddressUnloadsALevel)
{
    struct Player : ScriptedPlayer {
        void CancelTimersOfClip(ScriptThread* clip) override { cancelled.push_back(clip); }
        std::vector<ScriptThread*> cancelled;
    } player;
    MovieMaker root(8);
    root.ShowFrame().Actions(ActionMaker().GetURL("", "_level3")).ShowFrame().ShowFrame();
    player.Load(root.Finish());
    MovieMaker upper(8);
    TimelineMaker frames(8);
    frames.ShowFrame();
    Placement place;
    place.character = upper.Sprite(frames);
    place.clipActions = { { 1 << kEventUnload, ActionMaker().Trace("unload") } };
    upper.Place(place).ShowFrame();
    ScriptPlayer* level = player.Load(upper.Finish(), 0, 3);
    MovieHandle* handle = level->GetHandle();
    EXPECT_EQ(handle->Get(), level);
    player.RunFrames(3);
    player.collector->CollectNow();
    EXPECT_EQ(player.Traces(), "unload");
    EXPECT_EQ(player->movies.GetLevel(3), nullptr);
    EXPECT_NE(std::find(player.cancelled.begin(), player.cancelled.end(), level), player.cancelled.end());
    EXPECT_EQ(handle->Get(), nullptr);
    handle->Release();
}

TEST(Scripting, DroppedSpritesLeaveNothingBehind)
{
    MovieMaker movie(8);
    TimelineMaker frames(8);
    frames.ShowFrame();
    const int clip = movie.Sprite(frames);
    movie.ShowFrame();
    ScriptedPlayer player;
    ScriptPlayer* root = player.Load(movie.Finish());
    player.RunFrames(1);
    PlaceInfo attach;
    attach.flags = PlaceInfo::kByScript;
    attach.definition = root->FindCharacter(uint16_t(clip));
    attach.depth = 0x4000;
    uint32_t before = 0;
    for (int i = 0; i < 50000; i++) {
        SObject* node = CreateDisplayObject(player.Core(), root->node, attach);
        ScriptThread::Of(node)->GetScriptObject();
        player->tree.RemoveClip(ScriptThread::Of(node));
        if (i % 100 == 0)
            player.RunFrames(1);
        if (i == 10000)
            before = MemoryStats::Get().pagesInUse;
    }
    EXPECT_LE(MemoryStats::Get().pagesInUse, before * 2);
    EXPECT_LE(player->clipCount, 20000);
    player.collector->CollectNow();
    player.RunFrames(1);
    EXPECT_LE(player->clipCount, 10);
}

// ---- Names

TEST(Scripting, LevelsAndPathsLeadToTheirClips)
{
    MovieMaker movie(7);
    TimelineMaker empty(7);
    empty.ShowFrame();
    const int leaf = movie.Sprite(empty);
    TimelineMaker inner(7);
    inner.Place(leaf, 1, 0, 0, "b").Place(leaf, 2, 0, 0, "c").ShowFrame();
    movie.Place(movie.Sprite(inner), 1, 0, 0, "a").ShowFrame();
    ScriptedPlayer player;
    ScriptPlayer* root = player.Load(movie.Finish());
    CorePlayer& core = player.Core();

    const SObject* a = root->node->firstChild;
    ScriptThread* b = ScriptThread::Of(a->firstChild);
    ScriptThread* c = ScriptThread::Of(a->lastChild);
    const struct {
        ScriptThread* base;
        const char* path;
        ScriptThread* found;
    } paths[] = {
        { root, "/a/b", b },
        { b, "/a/b", b },
        { c, "/a:b", b },
        { c, "_root.a.b", b },
        { c, "../b", b },
        { c, "_parent.b", b },
        { c, "_level0/a/c", c },
        { c, "", c },
        { c, "this", c },
        { c, "..", ScriptThread::Of(a) },
        { c, "/", root },
        { root, "_parent", nullptr },
        { root, "/a/x", nullptr },
        { root, "A.b", nullptr },
        { root, "_level9", nullptr },
    };
    for (const auto& test : paths)
        EXPECT_EQ(core.targets.FindTarget(test.base, test.path), test.found) << test.path;
    // Below a locked root both its own paths and what _target says lead on.
    root->node->firstChild->flags |= SObject::kLockRoot;
    for (const char* below : { "/b", "/a/b", "/a:b" })
        EXPECT_EQ(core.targets.FindTarget(c, below), b) << below;
    for (const char* outside : { "/a/x", "/ab", "/x/b" })
        EXPECT_EQ(core.targets.FindTarget(c, outside), nullptr) << outside;
    CharString path;
    core.targets.GetTargetPath(path, b, '/');
    EXPECT_STREQ(path.Text(), "/a/b");
    core.targets.GetTargetPath(path, b, '.');
    EXPECT_STREQ(path.Text(), "_level0.a.b");

    const struct {
        const char* text;
        int swf6, swf7;
    } levels[] = { { "_level12", 12, 12 }, { "_LEVEL1", 1, -1 }, { "_levelx", -1, -1 }, { "_level", -1, -1 } };
    for (const auto& test : levels) {
        core.machine.swf7Rules = false;
        EXPECT_EQ(core.targets.LevelFromTarget(test.text), test.swf6) << test.text;
        core.machine.swf7Rules = true;
        EXPECT_EQ(core.targets.LevelFromTarget(test.text), test.swf7) << test.text;
    }
}

TEST(Scripting, PathsLeadThroughTheMembersOfVariables)
{
    ScriptedPlayer player;
    player.Run(ActionMaker());
    CorePlayer& core = player.Core();
    ScriptPlayer* root = core.RootMovie();
    const auto name = [&core](const std::string& text) { return core.values.MakeName(text.c_str()); };
    ScriptObject* outer = core.classes.NewObject();
    ScriptObject* inner = core.classes.NewObject();
    core.variables.SetVariable(root, name("outer"), ScriptValue::FromObject(outer));
    core.variables.SetVariable(root, name("outer.inner"), ScriptValue::FromObject(inner));
    core.variables.SetVariable(root, name("_root.outer.inner.x"), core.values.MakeNumberValue(5));
    ScriptValue value;
    for (const char* path : { "outer.inner.x", "_level0.outer.inner.x", "this.outer.inner.x" }) {
        EXPECT_TRUE(core.variables.GetVariable(root, name(path), value)) << path;
        EXPECT_EQ(core.values.ToNumber(value), 5) << path;
    }
    EXPECT_FALSE(core.variables.GetVariable(root, name("outer.missing.x"), value));
    EXPECT_FALSE(core.variables.GetVariable(root, name("/outer.x"), value));

    // A path of any length is walked without going deep.
    inner->SetMemberByName("inner", ScriptValue::FromObject(inner));
    std::string deep = "outer";
    for (int i = 0; i < 30000; i++)
        deep += ".inner";
    EXPECT_TRUE(core.variables.GetVariable(root, name(deep + ".x"), value));
    EXPECT_EQ(core.values.ToNumber(value), 5);
}

TEST(Scripting, ACallWithoutAMethodLeavesItsArguments)
{
    ScriptedPlayer player;
    player.Run(ActionMaker());
    CorePlayer& core = player.Core();
    ScriptObject* object = core.classes.NewObject();
    core.machine.PushNumber(1);
    core.machine.PushNumber(2);
    EXPECT_EQ(core.calls.CallMethodByName(object, nullptr, "missing", 2), CallResult::none);
    ASSERT_EQ(core.machine.operands.Count(), 2);
    core.machine.operands.Pop();
    core.machine.operands.Pop();
}

} // namespace
