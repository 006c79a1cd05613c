#include "player/script/ScriptValues.h"
#include "slvm1/Amf0Serializer.h"
#include "slvm1/ScriptedPlayer.h"

#include <gtest/gtest.h>

namespace {

// amf(value) sends a value there and back; amfBytes(value) shows what was written.
void Copy(NativeCallRecord* call)
{
    Amf0Serializer writer(call->player, call->argumentCount > 1);
    writer.WriteValue(call->arguments[0], true);
    if (writer.stream.Failed()) {
        call->result = call->player->values.MakeString("failed");
        return;
    }
    Amf0Serializer reader(call->player, writer.stream.Data(), size_t(writer.stream.Size()));
    reader.ReadValue(call->result, true);
}

void Bytes(NativeCallRecord* call)
{
    Amf0Serializer writer(call->player, call->argumentCount > 1);
    writer.WriteValue(call->arguments[0], true);
    CharString text;
    for (uint64_t i = 0; i < writer.stream.Size(); i++)
        text.AppendHexByte(writer.stream.Data()[i]);
    call->result = call->player->values.MakeString(text.Text());
}

TEST(Amf0Serializer, ValuesComeBackAsTheyWere)
{
    ScriptedPlayer player;
    SlvmOne::Of(*player.player)
        .natives.SetNativeClass(
            SlvmOneClass::kNetStream, [](NativeCallRecord* call) { (call->method ? Bytes : Copy)(call); },
            NativeCallers::anybody);
    EXPECT_EQ(
        player.Run(
            "var amf = SLnative(2101, 0), bytes = SLnative(2101, 1);"
            "trace(bytes(1.5) + ' ' + bytes(true) + ' ' + bytes('ab') + ' ' + bytes(null) + bytes(undefined) + "
            "bytes(this));"
            "trace(bytes({a: {}}) + ' ' + bytes([7]) + ' ' + bytes([7], 1));"
            "var o = {n: 1, s: 'text', list: [1, 'two', [3]], f: function () {}}; o.self = o;"
            "var c = amf(o);"
            "trace(c.n + c.s + c.list + (c.self === c) + c.f + c.list.length + (c.list instanceof Array));"
            "var d = amf(new Date(86400000.5)); trace((d instanceof Date) + ' ' + d.getTime());"
            "var x = amf(new XML('<a b=\"1\"/>')); trace(x.firstChild.attributes.b + x);"
            "function Point3(z) { this.made = true; } Point3.prototype.sum = function () { return this.x + this.y; };"
            "Object.registerClass('p3', Point3);"
            "var p = new Point3(); p.x = 1; p.y = 2; delete p.made;"
            "var q = amf(p); trace((q instanceof Point3) + ' ' + q.sum() + q.made);"
            "var sparse = []; sparse[2] = 'c'; var s = amf(sparse, 1); trace(s.length + ' ' + s[0] + s[2]);"
            "var deep = {}; for (var i = 0; i < 300; i++) deep = {d: deep}; trace(amf(deep));"
            "function Base() {} Base.prototype.x = 1; Base.prototype.y = 2; var own = new Base(); own.x = 3;"
            "var sent = amf(own); trace(sent.x + ' ' + sent.y);"
            "_global.Date = function () { return {}; }; trace(typeof amf(d));"),
        "003FF8000000000000 0101 0200026162 050606\n"
        "0300016103000009000009 080000000100013000401C000000000000000009 0A0000000100401C000000000000\n"
        "1text1,two,3trueundefined3true\n"
        "true 86400000.5\n"
        "1<a b=\"1\" />\n"
        "true 3true\n"
        "3 undefinedc\n"
        "failed\n"
        "3 2\n"
        "undefined\n");
}

// Getters make objects that nothing but the serializer holds while it works.
TEST(Amf0Serializer, ObjectsOfGettersStayApart)
{
    ScriptedPlayer player;
    SlvmOne::Of(*player.player).natives.SetNativeClass(SlvmOneClass::kNetStream, Copy, NativeCallers::anybody);
    EXPECT_EQ(player.Run("var n = 0, x = {}, make = function () { return {m: n++}; };"
                         "for (var i = 0; i < 9000; i++) x.addProperty('p' + i, make, null);"
                         "var c = SLnative(2101, 0)(x), wrong = 0;"
                         "for (i = 0; i < 9000; i++) if (c['p' + i].m != i) wrong++;"
                         "trace(wrong);"
                         "var deep = {}, depth = 0; for (i = 1; i < 256; i++) deep = {d: deep};"
                         "for (c = SLnative(2101, 0)(deep); c; c = c.d) depth++;"
                         "trace(depth);"),
        "0\n256\n");
}

TEST(Amf0Serializer, ReferencesOutliveWhatReplacedTheirObject)
{
    using namespace std::string_literals;
    ScriptedPlayer player;
    const auto named = [](char name, const std::string& value) { return "\0\x01"s + name + value; };
    const std::string end = "\0\0\x09"s;
    std::string bytes = "\x03" + named('a', "\x03" + named('m', "\x01\x01") + end) + named('a', "\x05");
    for (int i = 0; i < 20000; i++) // each takes the place of the one before
        bytes += named('t', "\x03" + end);
    bytes += named('b', "\x07\0\x01"s) + end;
    Amf0Serializer reader(player.player, bytes.data(), bytes.size());
    ScriptValue value;
    reader.ReadValue(value, true);
    ASSERT_FALSE(reader.stream.Failed());
    const ScriptValue* const kept = value.GetObject()->FindMemberByName("b");
    ASSERT_TRUE(kept && kept->IsObject());
    const ScriptValue* const member = kept->GetObject()->FindMemberByName("m");
    EXPECT_TRUE(member && member->IsBoolean());
}

TEST(Amf0Serializer, DeepValuesAreAFailure)
{
    using namespace std::string_literals;
    ScriptedPlayer player;
    std::string bytes;
    for (int i = 0; i < 100000; i++)
        bytes += "\x03\0\x01m"s;
    Amf0Serializer reader(player.player, bytes.data(), bytes.size());
    ScriptValue value;
    reader.ReadValue(value, true);
    EXPECT_TRUE(reader.stream.Failed());
    EXPECT_EQ(player->abortStatus, 0); // the stack was long enough
}

TEST(Amf0Serializer, ValuesOfTheOtherFormatAreAFailure)
{
    ScriptedPlayer player;
    const uint8_t bytes[] = { Amf0Serializer::kAmf3, 4, 1 };
    Amf0Serializer reader(player.player, bytes, sizeof bytes);
    ScriptValue value;
    reader.ReadValue(value, true);
    EXPECT_TRUE(reader.stream.Failed());
}

} // namespace

TEST(Amf0Serializer, ValuesThatNobodyCanReadHaveAnEnd)
{
    using namespace std::literals;
    const struct {
        std::string_view bytes;
        size_t size; // 0: nobody knows
    } cases[] = {
        { "\0\0\0\0\0\0\0\0\0x"sv, 9 },
        { "\2\0\1ax"sv, 4 },
        { "\2\0\3ax"sv, 0 },
        { "\7\xff\xffx"sv, 3 },
        { "\5x"sv, 1 },
        { "\3\0\1a\3\0\0\x09\0\0\x09x"sv, 11 },
        { "\x10\0\1C\0\1a\1\1\0\0\x09x"sv, 12 },
        { "\x0a\0\0\0\2\5\x0a\0\0\0\0x"sv, 11 },
        { "\x0a\0\0\0\2\5"sv, 0 },
        { "\x11\1"sv, 0 },
        { ""sv, 0 },
    };
    for (const auto& c : cases)
        EXPECT_EQ(MeasureAmf0Value(c.bytes.data(), c.bytes.size()), c.size) << testing::PrintToString(c.bytes);
    std::string deep;
    for (int i = 0; i < 100000; i++)
        deep += "\x0a\0\0\0\1"sv;
    EXPECT_EQ(MeasureAmf0Value((deep + "\5x").data(), deep.size() + 2), deep.size() + 1);
}
