#include "slvm1/NativeClasses.h"

#include "config/ProductManager.h"
#include "config/SettingsNatives.h"
#include "memory/CStrings.h"
#include "net/SecurityNatives.h"
#include "net/XMLSocketNatives.h"
#include "player/CorePlayer.h"
#include "player/script/Capabilities.h"
#include "player/script/ScriptClasses.h"
#include "player/script/ScriptMachine.h"
#include "player/script/ScriptObject.h"
#include "player/script/ScriptValues.h"
#include "slvm1/NativeArguments.h"
#include "slvm1/RenderAfterEvent.h"
#include "slvm1/SlvmOne.h"
#include "text/FieldNatives.h"
#include "text/TextRendererNatives.h"

#include <algorithm>
#include <cstring>

// ---- The table

// Who may call them. Accessors have two numbers, the setter the second one.
static constexpr auto kAnybody = NativeCallers::anybody, kOwner = NativeCallers::owner;
static constexpr MethodCallers::Method kInputMethod[] = { { 1, kOwner }, { 3, kOwner }, { 4, kOwner }, { 5, kOwner } };
static constexpr MethodCallers::Method kPrinting[] = { { 100, NativeCallers::dialog } };
static constexpr MethodCallers::Method kStage[] = { { 2, kOwner }, { 4, kOwner }, { 6, kOwner }, { 8, kOwner },
    { 10, kOwner }, { 12, kOwner }, { 101, kOwner }, { 103, kOwner }, { 105, kOwner }, { 107, kOwner } };
static constexpr MethodCallers::Method kSystem[] = { { 0, NativeCallers::dialog }, { 4, kOwner } };
static constexpr MethodCallers::Method kTextRenderer[]
    = { { 0, kOwner }, { 1, kOwner }, { 3, kOwner }, { 5, kOwner }, { 11, kOwner } };
static constexpr MethodCallers::Method kTestConfiguration[] = { { 0, kOwner } };
static constexpr MethodCallers::Method kProducts[] = { { 2, kOwner }, { 3, kOwner }, { 6, kOwner } };

NativeCallers MethodCallers::Of(int method) const
{
    for (size_t i = 0; i < m_count; i++) {
        if (m_restricted[i].number == method)
            return m_restricted[i].callers;
    }
    return m_others;
}

// What a class does until the folder that has its natives calls SetNativeClass.
static void DoNothing(NativeCallRecord*) { }

SlvmOneNativeTable::SlvmOneNativeTable()
{
    static constexpr int kNumbers[kClassCount] = { 1, 2, 3, 4, 5, 9, 11, 12, 13, 14, 15, 100, 101, 102, 103, 104, 105,
        106, 107, 110, 111, 112, 113, 200, 250, 251, 252, 253, 300, 301, 400, 500, 600, 666, 667, 700, 800, 900, 901,
        1066, 1067, 1100, 1101, 1102, 1103, 1105, 1106, 1107, 1108, 1109, 1110, 1111, 1112, 1999, 2100, 2101, 2102,
        2104, 2106, 2107, 2108, 2109, 2150, 2151, 2198, 2200, 2201, 2204, 2205, 2341, 2401, 2700, 2800, 2900 };
    static_assert(std::ranges::is_sorted(kNumbers) && kNumbers[kClassCount - 1] == 2900);
    static constexpr struct {
        int classNumber;
        NativeRoutine procedure;
        MethodCallers callers; // no row without it
    } kOwnClasses[] = {
        { 1, PropFlagsDispatchProc, kAnybody },
        { 2, SetupContextDispatchProc, kAnybody },
        { 3, ConversionDispatchProc, kAnybody },
        { 4, SetNativeDispatchProc, kAnybody },
        { 5, MouseDispatchProc, kOwner },
        { 9, SetRenderAfterEventFlag, kAnybody },
        { 11, CapabilitiesDispatchProc, kAnybody },
        { 12, DispatchSystemSecurityNative, kAnybody },
        { 13, ImeDispatchProc, kInputMethod },
        { 15, PolicyResolverDispatchProc, kAnybody },
        { 100, GlobalDispatchProc, kAnybody },
        { 101, ObjectDispatchProc, kAnybody },
        { 102, LetterCaseDispatchProc, kAnybody },
        { 103, DateDispatchProc, kAnybody },
        { 104, DispatchTextFieldNative, kAnybody },
        { 105, ButtonDispatchProc, kAnybody },
        { 106, NumberDispatchProc, kAnybody },
        { 107, BooleanDispatchProc, kAnybody },
        { 110, DispatchTextFormatNative, kAnybody },
        { 111, PrintJobDispatchProc, kPrinting },
        { 112, MovieClipLoaderDispatchProc, kAnybody },
        { 113, DispatchStyleSheetNative, kAnybody },
        { 200, MathDispatchProc, kAnybody },
        { 250, TimerDispatchProc, kAnybody },
        { 251, StringDispatchProc, kAnybody },
        { 252, ArrayDispatchProc, kAnybody },
        { 253, XmlDispatchProc, kAnybody },
        { 300, XmlTokensDispatchProc, kAnybody },
        { 301, LoadDispatchProc, kAnybody },
        { 400, DispatchXMLSocketNative, kAnybody },
        { 500, SoundDispatchProc, kAnybody },
        { 600, SelectionDispatchProc, kAnybody },
        { 666, StageDispatchProc, kStage },
        { 700, ColorDispatchProc, kAnybody },
        { 800, KeyDispatchProc, kAnybody },
        { 900, MovieClipDispatchProc, kAnybody },
        { 901, DrawingDispatchProc, kAnybody },
        { 1066, ClipboardDispatchProc, NativeCallers::clipboard },
        { 1067, TextSnapshotDispatchProc, kAnybody },
        { 1100, BitmapDataDispatchProc, kAnybody },
        { 1101, DropShadowFilterDispatchProc, kAnybody },
        { 1102, BlurFilterDispatchProc, kAnybody },
        { 1103, GlowFilterDispatchProc, kAnybody },
        { 1105, ColorTransformDispatchProc, kAnybody },
        { 1106, TransformDispatchProc, kAnybody },
        { 1107, BevelFilterDispatchProc, kAnybody },
        { 1108, GradientFilterDispatchProc, kAnybody },
        { 1109, ConvolutionFilterDispatchProc, kAnybody },
        { 1110, ColorMatrixFilterDispatchProc, kAnybody },
        { 1111, DisplacementMapFilterDispatchProc, kAnybody },
        { 1112, BitmapFilterDispatchProc, kAnybody },
        { 2107, DispatchSystemNative, kSystem },
        { 2109, DispatchEmptyNative, kAnybody },
        { 2150, DispatchTextRendererNative, kTextRenderer },
        { 2151, DispatchTextRendererNative, kTextRenderer },
        { 2198, PageSupportDispatchProc, kAnybody },
        { 2341, ServiceChannelDispatchProc, kAnybody },
        { 2401, AssetCacheDispatchProc, kAnybody },
        { 2800, ActionGeneratorDispatchProc, kAnybody },
        { 2900, TestConfigurationDispatchProc, kTestConfiguration },
        { 2201, DispatchProductNative, kProducts },
    };
    for (int i = 0; i < kClassCount; i++)
        m_entries[i] = { kNumbers[i], DoNothing };
    for (const auto& own : kOwnClasses)
        SetNativeClass(own.classNumber, own.procedure, own.callers);
}

const SlvmOneNativeTable::Entry* SlvmOneNativeTable::Find(int classNumber) const
{
    const Entry* end = m_entries + kClassCount;
    const Entry* entry = std::lower_bound(
        m_entries, end, classNumber, [](const Entry& entry, int number) { return entry.classNumber < number; });
    return entry != end && entry->classNumber == classNumber ? entry : nullptr;
}

void SlvmOneNativeTable::SetNativeClass(int classNumber, NativeRoutine procedure, MethodCallers callers)
{
    if (const Entry* entry = Find(classNumber))
        m_entries[entry - m_entries] = { classNumber, procedure, callers };
}

void CreateNativeScriptObject(CorePlayer* player, int classNumber, int method, bool constructor, ScriptValue& result)
{
    const SlvmOneNativeTable::Entry* const found = SlvmOne::Of(*player).natives.Find(classNumber);
    if (!found)
        return;
    ScriptObject* function = ScriptObject::Create(player);
    function->SetNativeFunction(found->procedure);
    function->SetNativeData(NativeMethodData(method, found->callers.Of(method)));
    player->classes.SetObjectClass(function, player->machine.known.function, true);
    if (constructor) {
        ScriptObject* prototype = player->classes.NewObject();
        prototype->SetMember(
            player->machine.known.constructor, ScriptValue::FromObject(function), kDontEnum | kDontDelete);
        function->SetMember(
            player->machine.known.prototype, ScriptValue::FromObject(prototype), kDontEnum | kDontDelete);
    }
    result = ScriptValue::FromObject(function);
}

// ---- SLnative and SLconstructor

static void SLnativeFunction(NativeCallRecord* call)
{
    if (call->argumentCount != 2)
        return;
    call->constructing = 0;
    const int classNumber = TruncatedArgument(call, 0);
    const int method = TruncatedArgument(call, 1);
    CreateNativeScriptObject(call->player, classNumber, method, call->method == 1, call->result);
}

void DefineNativeGlobals(CorePlayer* player, ScriptObject* global)
{
    constexpr int kObjectClass = 101, kObjectConstructor = 9;
    const NativeRoutine objectProcedure = SlvmOne::Of(*player).natives.Find(kObjectClass)->procedure;
    const auto define = [player, global](const ScriptValue& name, NativeRoutine routine, int method) {
        ScriptObject* function = ScriptObject::Create(player);
        function->SetNativeFunction(routine);
        function->SetNativeData(uintptr_t(method));
        global->SetMember(name, ScriptValue::FromObject(function), kDontEnum);
        return function;
    };
    ScriptObject* constructors[2];
    ScriptObject* prototypes[2];
    const ScriptValue* const names[] = { &player->machine.known.object, &player->machine.known.function };
    for (int i = 0; i < 2; i++) {
        constructors[i] = define(*names[i], objectProcedure, kObjectConstructor);
        prototypes[i] = ScriptObject::Create(player);
        prototypes[i]->SetMember(
            player->machine.known.constructor, ScriptValue::FromObject(constructors[i]), kDontEnum | kDontDelete);
        constructors[i]->SetMember(
            player->machine.known.prototype, ScriptValue::FromObject(prototypes[i]), kDontEnum | kDontDelete);
    }
    prototypes[1]->SetProto(prototypes[0], 0);
    ScriptObject* const functions[]
        = { constructors[0], constructors[1], define(player->values.MakeName("SLnative"), SLnativeFunction, 0),
              define(player->values.MakeName("SLconstructor"), SLnativeFunction, 1) };
    for (ScriptObject* function : functions)
        player->classes.SetObjectClass(function, player->machine.known.function, true);
    player->classes.SetObjectClass(global, player->machine.known.object);
}

// ---- Member lists

int SkipVersionPrefix(const char*& name)
{
    switch (*name) {
    case '1':
        name++;
        if (*name != '0')
            return 0;
        name++;
        return kFromSwf10;
    case '6':
        name++;
        return kFromSwf6;
    case '7':
        name++;
        return kFromSwf7;
    case '8':
        name++;
        return kFromSwf8;
    case '9':
        name++;
        return kFromSwf9;
    default:
        return 0;
    }
}

// The names of a comma-separated list, one after the other.
class NameList {
public:
    explicit NameList(const CharString& list)
        : m_next(list.Text())
    {
    }
    bool Next(CharString& name)
    {
        if (!m_next)
            return false;
        const char* comma = strchr(m_next, ',');
        name.Assign(m_next, comma ? int(comma - m_next) : -1);
        m_next = comma ? comma + 1 : nullptr;
        return true;
    }

private:
    const char* m_next;
};

// SLSetNative 0, SLSetNativeAccessor 1
void SetNativeDispatchProc(NativeCallRecord* call)
{
    CorePlayer* player = call->player;
    ScriptObject* object = call->argumentCount >= 3 ? player->values.ToObject(call->arguments[0]) : nullptr;
    if (!object)
        return;
    const int classNumber = player->values.ToInteger(call->arguments[1]);
    CharString list;
    player->values.ToStringInto(call->arguments[2], list);
    // The numbers wrap like those of the functions that they make.
    uint32_t method = call->argumentCount >= 4 ? uint32_t(player->values.ToInteger(call->arguments[3])) : 0;
    NameList names(list);
    CharString entry;
    while (names.Next(entry)) {
        const char* name = entry.Text();
        const int attributes = SkipVersionPrefix(name);
        ScriptValue function;
        CreateNativeScriptObject(player, classNumber, int(method), false, function);
        if (function.IsUndefined())
            return;
        if (call->method == 0) {
            object->SetMemberByName(name, function, attributes);
            method++;
            continue;
        }
        ScriptValue setter;
        CreateNativeScriptObject(player, classNumber, int(method + 1), false, setter);
        object->AddGetterSetter(player->values.MakeName(name), function.GetObject(), setter.GetObject(), attributes);
        method += 2;
    }
}

// SLSetPropFlags
void PropFlagsDispatchProc(NativeCallRecord* call)
{
    CorePlayer* player = call->player;
    ScriptObject* object = call->argumentCount >= 3 ? player->values.ToObject(call->arguments[0]) : nullptr;
    if (!object || object->IsForeign())
        return;
    const int set = player->values.ToInteger(call->arguments[2]) & 0xffff;
    const int clear = call->argumentCount > 3 ? player->values.ToInteger(call->arguments[3]) & 0xffff : 0;
    if (!set && !clear) {
        object->SetLength(0, true);
        return;
    }
    const auto apply = [set, clear](ScriptProperty* property) {
        property->attributes = uint16_t((property->attributes & ~clear) | set);
    };
    if (call->arguments[1].IsNull()) {
        ScriptPropertyIterator properties(object);
        while (ScriptProperty* property = properties.Next())
            apply(property);
        return;
    }
    CharString list, name;
    player->values.ToStringInto(call->arguments[1], list);
    NameList names(list);
    while (names.Next(name)) {
        if (ScriptProperty* property = object->FindProperty(player->values.MakeName(name.Text()), false))
            apply(property);
    }
}

void SetupContextDispatchProc(NativeCallRecord* call)
{
    const ActionFrame* frame = call->player->machine.actionFrame;
    call->result = ScriptValue::FromBoolean(frame && frame->isSetupContext);
}
