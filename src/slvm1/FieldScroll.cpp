#include "slvm1/FieldScroll.h"

#include "memory/CStrings.h"
#include "player/CorePlayer.h"
#include "player/MovieLevels.h"
#include "player/script/ScriptTargets.h"
#include "player/script/ScriptValues.h"
#include "player/script/ScriptVariables.h"
#include "text/RichEdit.h"

#include <algorithm>
#include <cstring>

RichEdit* FindFieldOf(CorePlayer& player, ScriptThread* target, const ScriptValue& variable)
{
    CharString name, path;
    player.values.ToStringInto(variable, name);
    if (!target || !player.variables.ResolveVariablePath(target, name.Text(), path))
        return nullptr;
    auto* const field
        = static_cast<RichEdit*>(player.variables.bindings.Find(player.movies.HomeOf(target), path.Text()));
    return field && field->GetMovie() && player.targets.MayScript(field->GetMovie()) ? field : nullptr;
}

static bool IsNamed(const ScriptValue& member, const char* name)
{
    char* const text = member.CopyStringUtf8();
    const bool isIt = CStringsEqualNoCase(text, name);
    FixedFree(text);
    return isIt;
}

bool GetFieldScroll(
    CorePlayer& player, ScriptThread* target, const ScriptValue& variable, const ScriptValue& member, ScriptValue& out)
{
    const bool isScroll = IsNamed(member, "scroll");
    if ((!isScroll && !IsNamed(member, "maxscroll")) || !FindFieldOf(player, target, variable))
        return false;
    player.variables.bindings.SyncChanged(); // the same script may have set the text
    RichEdit* const field = FindFieldOf(player, target, variable);
    if (!field)
        return false;
    field->CheckTransform();
    out = player.values.MakeNumberValue((isScroll ? field->GetScroll() : field->CalcMaxScrollV()) + 1);
    return true;
}

bool SetFieldScroll(CorePlayer& player, ScriptThread* target, const ScriptValue& variable, const ScriptValue& member,
    const ScriptValue& value)
{
    if (!IsNamed(member, "scroll") || !FindFieldOf(player, target, variable))
        return false;
    const int line = player.values.ToInteger(value);
    // The text may have changed in the same script, and the conversion may have removed the field.
    player.variables.bindings.SyncChanged();
    if (RichEdit* const field = FindFieldOf(player, target, variable)) {
        field->CheckTransform();
        field->SetScroll(std::max(line, 1) - 1);
    }
    return true;
}

bool SplitScrollPath(CorePlayer& player, const ScriptValue& path, ScriptValue& variable, ScriptValue& member)
{
    CharString text;
    player.values.ToStringInto(path, text);
    const char* const dot = strrchr(text.Text(), '.');
    if (!dot || (!CStringsEqualNoCase(dot, ".scroll") && !CStringsEqualNoCase(dot, ".maxscroll")))
        return false;
    CharString owner;
    owner.Assign(text.Text(), int(dot - text.Text()));
    variable = player.values.MakeName(owner.Text());
    member = player.values.MakeName(dot + 1);
    return true;
}
