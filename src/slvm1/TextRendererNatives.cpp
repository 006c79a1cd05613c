// TextRenderer (SlvmOneClass::kTextRenderer):
//   0 the constructor, 1 setAdvancedAntialiasingTable(font, style, color, rows),
//   2 and 3 the anti-aliasing of the movie's texts: "on", "off" or "default",
//   4 and 5 maxLevel, 10 and 11 displayMode

#include "display/SObject.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "player/MovieLevels.h"
#include "player/movie/ScriptPlayer.h"
#include "player/script/ScriptValues.h"
#include "runtime/PlayerTrace.h"
#include "slvm1/NativeArguments.h"
#include "slvm1/NativeClasses.h"
#include "text/TextRendererSettings.h"

#include <algorithm>
#include <iterator>

namespace {

CharString StringArgument(const NativeCallRecord* call, int index)
{
    CharString text;
    call->player->values.ToStringInto(Argument(call, index), text);
    return text;
}

float NumberMember(CorePlayer& player, ScriptObject* object, const char* name)
{
    const ScriptValue* value = object->FindMember(player.values.MakeName(name));
    return value && !value->IsObject() ? float(player.values.ToNumber(*value)) : 0;
}

void RedrawAll(CorePlayer& player)
{
    if (DisplayContext* display = player.mainDisplay) {
        display->stage->InvalidateCachedRenderingDeep(false);
        display->InvalidateStage();
    }
}

void SetTable(const NativeCallRecord* call)
{
    static constexpr const char* kStyles[] = { "normal", "bold", "italic", "bolditalic" };

    CorePlayer& player = *call->player;
    ScriptPlayer* const movie = player.movies.HomeOf(call->thread); // a guest has settings of its own
    const ScriptValue given = Argument(call, 3);
    if (call->argumentCount < 4 || !movie || !given.IsObject())
        return;
    const CharString styleName = StringArgument(call, 1);
    const auto* const style = std::find_if(
        std::begin(kStyles), std::end(kStyles), [&](const char* each) { return styleName.Equals(each); });
    const int colorType = StringArgument(call, 2).Equals("light");

    if (!movie->csmTables)
        movie->csmTables = new CsmTableList;
    CsmFontEntry* const entry = movie->csmTables->Replace(
        StringArgument(call, 0).Text(), style != std::end(kStyles) ? int(style - kStyles) : 0);
    ScriptObject* const table = given.GetObject();
    const int length = table->GetLength();
    LoopGuard guard(player);
    for (int i = 0; i < length && guard.Next(); i++) {
        ScriptValue element;
        if (!table->GetElement(i, element) || !element.IsObject())
            continue;
        CsmSettings row;
        row.fontSize = NumberMember(player, element.GetObject(), "fontSize");
        row.colorClass = colorType;
        row.insideCutoff = NumberMember(player, element.GetObject(), "insideCutoff");
        row.outsideCutoff = NumberMember(player, element.GetObject(), "outsideCutoff");
        entry->rows.Add(row);
    }
    RedrawAll(player);
}

void SetMaxLevel(CorePlayer& player, ScriptPlayer& movie, int level)
{
    if ((level != 3 && level != 4 && level != 7) || level == movie.maxLevel)
        return;
    movie.maxLevel = level;
    RedrawAll(player);
}

void SetDisplayMode(CorePlayer& player, const CharString& mode)
{
    const bool isStriped = !mode.Equals("crt") && (mode.Equals("lcd") || IsClearTypeEnabled());
    TextRendererSettings::Of(player).displayMode
        = isStriped ? TextRendererSettings::kStripes : TextRendererSettings::kGrey;
    RedrawAll(player);
}

} // namespace

void DispatchTextRendererNative(NativeCallRecord* call)
{
    enum Method {
        kConstructor = 0,
        kSetTable = 1,
        kGetSwitch = 2,
        kSetSwitch = 3,
        kGetMaxLevel = 4,
        kSetMaxLevel = 5,
        kGetDisplayMode = 10,
        kSetDisplayMode = 11,
    };

    CorePlayer& player = *call->player;
    ScriptPlayer* const movie = player.movies.HomeOf(call->thread); // a guest has settings of its own
    if (!movie)
        return;
    if (call->method >= kGetDisplayMode && player.GetSwfVersion() < 8)
        TraceAssert();
    switch (call->method) {
    case kConstructor:
        call->thisValue = ScriptValue();
        [[fallthrough]];
    case kSetTable:
        SetTable(call);
        break;
    case kGetSwitch:
        call->result = player.values.MakeString(movie->antiAliasing == 1 ? "on"
                : movie->antiAliasing == TextRendererSettings::kNoSwitch ? "default"
                                                                         : "off");
        break;
    case kSetSwitch:
        if (call->argumentCount != 1)
            break;
        movie->antiAliasing = StringArgument(call, 0).Equals("on") ? 1
            : StringArgument(call, 0).Equals("default")            ? int(TextRendererSettings::kNoSwitch)
                                                                   : 0;
        RedrawAll(player);
        break;
    case kGetMaxLevel:
        call->result = ScriptValue().InitInt(movie->maxLevel, &player);
        break;
    case kSetMaxLevel:
        if (call->argumentCount == 1)
            SetMaxLevel(player, *movie, TruncatedArgument(call, 0));
        break;
    case kGetDisplayMode:
        call->result = player.values.MakeString(
            TextRendererSettings::Of(player).displayMode == TextRendererSettings::kStripes ? "lcd" : "crt");
        break;
    case kSetDisplayMode:
        if (call->argumentCount == 1)
            SetDisplayMode(player, StringArgument(call, 0));
        break;
    }
}
