// Properties of SL1 and SL2 objects.

#include "player/MovieLevels.h"
#include "player/script/ScriptClasses.h"
#include "player/script/ScriptMachine.h"
#include "player/script/ScriptValues.h"
#include "player/script/ScriptVariables.h"
#include "player/script/ToyInterpreter.h"
#include "tools/moviemaker/MovieMaker.h"
#include "tools/testkit/HeapTest.h"
#include "tools/testkit/TestPlayer.h"

#include <gtest/gtest.h>
#include <map>
#include <random>

namespace {

class ScriptObjects : public testing::Test {
protected:
    ScriptObjects() { scripts.player = player.player; }
    void Begin(int swfVersion)
    {
        MovieMaker movie(swfVersion);
        movie.ShowFrame();
        player.Load(movie.Finish());
    }
    ScriptValue Name(const char* name) { return player->values.MakeName(name); }
    ScriptValue Number(double number) { return player->values.MakeNumberValue(number); }
    ScriptObject* Native(NativeRoutine routine)
    {
        ScriptObject* function = ScriptObject::Create(player.player);
        function->SetNativeFunction(routine);
        return function;
    }
    // "name=value" of each own property, in order.
    std::string List(ScriptObject* object)
    {
        std::string all;
        ScriptPropertyIterator properties(object);
        while (ScriptProperty* property = properties.Next()) {
            CharString name, value;
            player->values.ToStringInto(property->name, name);
            player->values.ToStringInto(*object->ReadProperty(property), value);
            all += (all.empty() ? "" : " ") + std::string(name.Text()) + "=" + value.Text();
        }
        return all;
    }

    ToyInterpreter scripts;
    TestPlayer player { &scripts };
};

// A script may have kept the object, whose methods would look for what it holds.
TEST_F(ScriptObjects, StayPlainWithoutMemory)
{
    Begin(8);
    const LeaksOnPurpose leaks;
    ScriptObject* const object = player->classes.NewObject();
    void* const block = FixedAlloc(sizeof(double));
    EXPECT_FALSE(PlayerEntryGuard::Run(player.player, [&] {
        memoryTest.failEvery = 1;
        object->BecomeNative(ScriptObject::kDate, block, FixedFree);
    }));
    memoryTest.failEvery = 0;
    EXPECT_EQ(object->GetKind(), ScriptObject::kPlain);
}

TEST_F(ScriptObjects, BehaveLikeAnOrderedMap)
{
    Begin(8);
    ScriptObject* object = player->classes.NewObject();
    std::vector<std::pair<std::string, int>> model;
    std::mt19937 random(3);
    for (int i = 0; i < 20000; i++) {
        const std::string key = "k" + std::to_string(random() % 200);
        const auto entry = std::find_if(model.begin(), model.end(), [&](const auto& e) { return e.first == key; });
        const ScriptValue name = Name(key.c_str());
        switch (random() % 4) {
        case 0:
            EXPECT_EQ(object->DeleteMember(name), entry != model.end());
            if (entry != model.end())
                model.erase(entry);
            break;
        case 1: {
            const ScriptValue* value = object->FindMember(name);
            ASSERT_EQ(value != nullptr, entry != model.end());
            if (value) {
                EXPECT_EQ(player->values.ToInteger(*value), entry->second);
            }
            break;
        }
        default:
            object->SetMember(name, Number(i));
            if (entry != model.end())
                entry->second = i;
            else
                model.emplace_back(key, i);
        }
        if (i % 5000 == 0)
            player.collector->CollectNow();
    }
    std::string expected;
    for (const auto& [key, value] : model)
        expected += (expected.empty() ? "" : " ") + key + "=" + std::to_string(value);
    EXPECT_EQ(List(object), expected);
}

TEST_F(ScriptObjects, CaseCountsFromVersionSevenOn)
{
    Begin(7);
    ScriptObject* object = player->classes.NewObject();
    object->SetMemberByName("Value", Number(1));
    object->SetMemberByName("\xc3\x84", Number(2));
    EXPECT_EQ(object->FindMemberByName("value"), nullptr);
    object->SetMemberByName("value", Number(3));
    EXPECT_EQ(List(object), "Value=1 \xc3\x84=2 value=3");
    player->machine.swf7Rules = false;
    object->SetMemberByName("VALUE", Number(4));
    EXPECT_EQ(List(object), "Value=4 \xc3\x84=2 value=3"); // the oldest one is meant
    ASSERT_NE(object->FindMemberByName("\xc3\xa4"), nullptr);
}

TEST_F(ScriptObjects, AttributesHideAndProtect)
{
    Begin(6);
    ScriptObject* object = player->classes.NewObject();
    object->SetMemberByName("fixed", Number(1), kReadOnly | kDontDelete);
    object->SetMember(Name("fixed"), Number(2));
    EXPECT_FALSE(object->DeleteMember(Name("fixed")));
    EXPECT_EQ(List(object), "fixed=1");
    object->SetNumberMemberByName("fixed", 3); // natives write past it
    EXPECT_EQ(List(object), "fixed=3");
    object->SetMemberByName("later", Number(1), kFromSwf8);
    EXPECT_EQ(object->FindMemberByName("later"), nullptr);
    MovieMaker newer(8);
    newer.ShowFrame();
    player.Load(newer.Finish(), 0, 1);
    EXPECT_EQ(object->FindMemberByName("later"), nullptr); // the running version decides
    player.Load(newer.Finish());
    EXPECT_NE(object->FindMemberByName("later"), nullptr);
}

TEST_F(ScriptObjects, InheritValuesAndSetters)
{
    Begin(8);
    ScriptObject* base = player->classes.NewObject();
    ScriptObject* object = player->classes.NewObject();
    object->SetProto(base, 0);
    base->SetMemberByName("shared", Number(5));
    ScriptObject* getter = Native([](NativeCallRecord* call) {
        call->player->variables.GetMember(
            call->thisValue.GetObject(), call->player->values.MakeName("stored"), call->result);
    });
    ScriptObject* setter = Native(
        [](NativeCallRecord* call) { call->thisValue.GetObject()->SetMemberByName("stored", call->arguments[0]); });
    ASSERT_TRUE(base->AddGetterSetter(Name("x"), getter, setter, 0));
    object->SetMember(Name("x"), Number(7));
    EXPECT_EQ(List(object), "stored=7"); // the setter ran on the object itself
    EXPECT_EQ(player->values.ToInteger(*object->FindMemberByName("x")), 7);
    EXPECT_EQ(player->values.ToInteger(*object->FindMemberByName("shared")), 5);
    EXPECT_EQ(object->FindProperty(Name("shared"), true), nullptr);
    object->SetMember(Name("shared"), Number(6));
    EXPECT_EQ(List(base), "shared=5 x=undefined");

    ScriptObject* ring = player->classes.NewObject(); // a chain that never ends
    ring->SetProto(object, 0);
    base->SetProto(ring, 0);
    EXPECT_EQ(object->FindMemberByName("nowhere"), nullptr);
}

TEST_F(ScriptObjects, LinksCantBeComputed)
{
    Begin(8);
    ScriptObject* object = player->classes.NewObject();
    ScriptObject* proto = player->classes.NewObject();
    ScriptObject* getter = Native([](NativeCallRecord* call) { call->result.SetInt(7, call->player); });
    for (const char* link : { "__proto__", "__constructor__" })
        EXPECT_FALSE(object->AddGetterSetter(Name(link), getter, nullptr, 0));
    object->SetProto(proto, 0);
    EXPECT_EQ(object->FindMember(Name("__proto__"))->GetObject(), proto);
}

TEST_F(ScriptObjects, WatchPointsDecideWhatIsStored)
{
    Begin(8);
    ScriptObject* object = player->classes.NewObject();
    object->SetMemberByName("x", Number(1));
    ScriptObject* callback = Native([](NativeCallRecord* call) {
        CorePlayer& player = *call->player;
        double sum = 0; // old value, new value, user data
        for (int i = 1; i < call->argumentCount; i++)
            sum += player.values.ToNumber(call->arguments[i]);
        call->result = player.values.MakeNumberValue(sum);
    });
    ASSERT_TRUE(object->Watch(Name("x"), callback, Number(100), true));
    object->SetMember(Name("x"), Number(20));
    EXPECT_EQ(List(object), "x=121");
    EXPECT_TRUE(object->Unwatch(Name("x")));
    EXPECT_FALSE(object->Unwatch(Name("x")));
    object->SetMember(Name("x"), Number(2));
    EXPECT_EQ(List(object), "x=2");
}

TEST_F(ScriptObjects, ArraysKeepTheirLength)
{
    Begin(8);
    ScriptObject* array = player->classes.NewArray();
    array->SetMember(Name("4"), Number(14));
    array->SetMember(Name("1"), Number(11));
    array->SetMember(Name("01"), Number(0)); // no index
    EXPECT_EQ(array->GetLength(), 5);
    array->PushElement(Number(15));
    array->SetLength(3, true);
    EXPECT_EQ(array->GetLength(), 3);
    ScriptValue value;
    EXPECT_FALSE(array->GetElement(4, value));
    EXPECT_TRUE(array->GetElement(1, value));

    // Only a number: it costs nothing.
    array->SetMember(Name("length"), Number(2000000000));
    EXPECT_EQ(array->GetLength(), 2000000000);
    array->ShiftElements(3);
    EXPECT_TRUE(array->GetElement(4, value));
    array->SetLength(0, true);
    EXPECT_FALSE(array->GetElement(4, value));
}

// Whether an element lies with its neighbours or behind a gap must not show.
TEST_F(ScriptObjects, ArraysBehaveLikeAMapOfIndexes)
{
    Begin(8);
    std::mt19937 random(1);
    for (int round = 0; round < 200; round++) {
        ScriptObject* array = player->classes.NewArray();
        std::map<int, int> model;
        int length = 0;
        const auto shift = [&](int places) {
            std::map<int, int> moved;
            for (const auto& [index, value] : model) {
                if (index + places >= 0)
                    moved[index + places] = value;
            }
            for (int i = 0; i < places; i++)
                moved[i] = -1;
            model = moved;
            length = std::max(length + places, 0);
            array->ShiftElements(places);
            for (int i = 0; i < places; i++)
                array->SetElement(i, Number(-1));
        };
        for (int i = 0; i < 60; i++) {
            const int index = int(random() % 20);
            switch (random() % 8) {
            case 0:
            case 1:
                array->SetMember(player->values.MakeIndexName(index), Number(i));
                model[index] = i;
                length = std::max(length, index + 1);
                break;
            case 2:
            case 3:
                array->PushElement(Number(i));
                model[length++] = i;
                break;
            case 4: {
                ScriptValue last;
                EXPECT_EQ(array->PopElement(last), length > 0);
                EXPECT_EQ(last.IsUndefined(), !model.contains(length - 1));
                length = std::max(length - 1, 0);
                model.erase(length);
                break;
            }
            case 5:
                shift(int(random() % 4) - 2);
                break;
            case 6:
                EXPECT_EQ(array->DeleteMember(player->values.MakeIndexName(index)), model.erase(index) > 0);
                break;
            case 7:
                array->SetLength(index, true);
                length = index;
                model.erase(model.lower_bound(index), model.end());
                break;
            }
            if (i % 20 == 0)
                player.collector->CollectNow();
            ASSERT_EQ(array->GetLength(), length);
            std::map<int, int> found;
            ScriptPropertyIterator properties(array);
            while (ScriptProperty* property = properties.Next()) {
                if (!(property->attributes & kDontEnum))
                    found[player->values.ToInteger(property->name)]
                        = player->values.ToInteger(*array->ReadProperty(property));
            }
            ASSERT_EQ(found, model) << round << " " << i;
        }
    }
}

TEST_F(ScriptObjects, IterationStandsAnyChange)
{
    Begin(8);
    ScriptObject* object = player->classes.NewObject();
    for (int i = 0; i < 100; i++)
        object->SetMemberByName(("a" + std::to_string(i)).c_str(), Number(i));
    std::vector<int> seen;
    ScriptPropertyIterator properties(object);
    while (const ScriptProperty* property = properties.Next()) {
        const int value = player->values.ToInteger(property->value);
        seen.push_back(value);
        object->DeleteMember(Name(("a" + std::to_string(value)).c_str()));
        object->DeleteMember(Name(("a" + std::to_string(value + 1)).c_str()));
        if (value < 10)
            object->SetMemberByName(("b" + std::to_string(value)).c_str(), Number(1000 + value));
        if (value == 50)
            player.collector->CollectNow();
    }
    ASSERT_EQ(seen.size(), 55u); // every other one, and the five that came
    EXPECT_EQ(seen[1], 2);
    EXPECT_EQ(seen[54], 1008);
}

TEST_F(ScriptObjects, BecomeNativeOnce)
{
    Begin(8);
    static int destroyed;
    destroyed = 0;
    const auto destroy = [](void*) { destroyed++; };
    ScriptObject* object = player->classes.NewObject();
    EXPECT_TRUE(object->BecomeNative(ScriptObject::kDate, &destroyed, destroy));
    EXPECT_FALSE(object->BecomeNative(ScriptObject::kXml, &destroyed, destroy));
    EXPECT_EQ(destroyed, 1);
    EXPECT_EQ(object->GetKind(), ScriptObject::kDate);
    for (int i = 0; i < 100; i++)
        ScriptObject::Create(player.player)->BecomeNative(ScriptObject::kDate, &destroyed, destroy);
    player.collector->CollectNow();
    EXPECT_GT(destroyed, 90);
}

// Classes may name each other as their interfaces, and each many times over: a search through all would take years.
TEST_F(ScriptObjects, AreSoonFoundToImplementNothing)
{
    Begin(8);
    const auto make = [&](ScriptObject*& prototype) {
        ScriptObject* const constructor = Native([](NativeCallRecord*) {});
        prototype = player->classes.NewObject();
        constructor->SetMemberByName("prototype", ScriptValue::FromObject(prototype));
        return constructor;
    };
    ScriptObject *ring, *interface, *other;
    ScriptObject* const constructor = make(ring);
    for (int i = 0; i < 100000; i++)
        ring->AddInterface(constructor);
    make(other);
    EXPECT_FALSE(ring->Implements(other));
    ScriptObject* const type = make(interface);
    other->AddInterface(type);
    EXPECT_TRUE(other->Implements(interface));
}

// Any number and any hash is the address of something.
TEST_F(ScriptObjects, NumbersKeepNothingAlive)
{
    Begin(8);
    static int destroyed;
    destroyed = 0;
    constexpr int kObjects = 100;
    ScriptObject* numbers = player->classes.NewArray();
    RunWithoutTraces([&] {
        for (int i = 0; i < kObjects; i++) {
            ScriptObject* object = ScriptObject::Create(player.player);
            object->BecomeNative(ScriptObject::kDate, &destroyed, [](void*) { destroyed++; });
            numbers->SetElement(i, ScriptValue::FromWord(ToWord(object)));
        }
    });
    RunWithoutTraces([&] { player.collector->CollectNow(); });
    EXPECT_GT(destroyed, kObjects - 5);

    // So much memory that every hundredth hash leads there.
    constexpr int kBlocks = 1000;
    const uint32_t before = PageHeap::Get()->PagesInUse();
    ScriptObject* names = player->classes.NewObject();
    RunWithoutTraces([&] {
        for (int i = 0; i < kBlocks; i++)
            player.collector->Alloc(40000, 0);
        for (int i = 0; i < 3000; i++)
            names->SetMemberByName(("name" + std::to_string(i)).c_str(), Number(0));
    });
    RunWithoutTraces([&] { player.collector->CollectNow(); });
    EXPECT_LT(PageHeap::Get()->PagesInUse(), before + 500);
}

} // namespace
