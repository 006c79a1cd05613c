#include "slvm1/NativeClasses.h"

#include "config/ProductManager.h"
#include "config/SettingsNatives.h"
#include "memory/CStrings.h"
#include "net/SecurityNatives.h"
#include "net/XMLSocketNatives.h"
#include "player/CorePlayer.h"
#include "player/script/Capabilities.h"
#include "slvm1/NativeArguments.h"
#include "slvm1/RenderAfterEvent.h"
#include "slvm1/SlvmOne.h"
#include "text/FieldNatives.h"
#include "text/TextRendererNatives.h"

#include <algorithm>
#include <cstring>

// ---- The table

// What a class does whose folder isn't there.
static void DoNothing(NativeCallRecord*) { }

SlvmOneNativeTable::SlvmOneNativeTable()
{
    static constexpr int kNumbers[kClassCount] = { 1, 2, 3, 4, 5, 9, 11, 12, 13, 14, 15, 100, 101, 102, 103, 104, 105,
        106, 107, 110, 111, 112, 113, 200, 250, 251, 252, 253, 300, 301, 400, 500, 600, 666, 667, 700, 800, 900, 901,
        1066, 1067, 1100, 1101, 1102, 1103, 1105, 1106, 1107, 1108, 1109, 1110, 1111, 1112, 1999, 2100, 2101, 2102,
        2104, 2106, 2107, 2108, 2109, 2150, 2151, 2198, 2200, 2201, 2204, 2205, 2341, 2401, 2700, 2800, 2900 };
    static_assert(std::ranges::is_sorted(kNumbers) && kNumbers[kClassCount - 1] == 2900);
    static constexpr Entry kOwnClasses[] = {
        { 1, PropFlagsDispatchProc },
        { 2, SetupContextDispatchProc },
        { 3, ConversionDispatchProc },
        { 4, SetNativeDispatchProc },
        { 5, MouseDispatchProc },
        { 9, SetRenderAfterEventFlag },
        { 11, CapabilitiesDispatchProc },
        { 12, DispatchSystemSecurityNative },
        { 13, ImeDispatchProc },
        { 15, PolicyResolverDispatchProc },
        { 100, GlobalDispatchProc },
        { 101, ObjectDispatchProc },
        { 102, LetterCaseDispatchProc },
        { 103, DateDispatchProc },
        { 104, DispatchTextFieldNative },
        { 105, ButtonDispatchProc },
        { 106, NumberDispatchProc },
        { 107, BooleanDispatchProc },
        { 110, DispatchTextFormatNative },
        { 111, PrintJobDispatchProc },
        { 112, MovieClipLoaderDispatchProc },
        { 113, DispatchStyleSheetNative },
        { 200, MathDispatchProc },
        { 250, TimerDispatchProc },
        { 251, StringDispatchProc },
        { 252, ArrayDispatchProc },
        { 253, XmlDispatchProc },
        { 300, XmlTokensDispatchProc },
        { 301, LoadDispatchProc },
        { 400, DispatchXMLSocketNative },
        { 500, SoundDispatchProc },
        { 600, SelectionDispatchProc },
        { 666, StageDispatchProc },
        { 700, ColorDispatchProc },
        { 800, KeyDispatchProc },
        { 900, MovieClipDispatchProc },
        { 901, DrawingDispatchProc },
        { 1066, ClipboardDispatchProc },
        { 1067, TextSnapshotDispatchProc },
        { 1100, BitmapDataDispatchProc },
        { 1101, DropShadowFilterDispatchProc },
        { 1102, BlurFilterDispatchProc },
        { 1103, GlowFilterDispatchProc },
        { 1105, ColorTransformDispatchProc },
        { 1106, TransformDispatchProc },
        { 1107, BevelFilterDispatchProc },
        { 1108, GradientFilterDispatchProc },
        { 1109, ConvolutionFilterDispatchProc },
        { 1110, ColorMatrixFilterDispatchProc },
        { 1111, DisplacementMapFilterDispatchProc },
        { 1112, BitmapFilterDispatchProc },
        { 2107, DispatchSystemNative },
        { 2109, DispatchEmptyNative },
        { 2150, DispatchTextRendererNative },
        { 2151, DispatchTextRendererNative },
        { 2198, PageSupportDispatchProc },
        { 2341, ServiceChannelDispatchProc },
        { 2401, AssetCacheDispatchProc },
        { 2800, ActionGeneratorDispatchProc },
        { 2900, TestConfigurationDispatchProc },
        { 2201, DispatchProductNative },
    };
    for (int i = 0; i < kClassCount; i++)
        m_entries[i] = { kNumbers[i], DoNothing };
    for (const Entry& own : kOwnClasses)
        SetNativeClass(own.classNumber, own.procedure);
}

SlvmOneNativeTable::Entry* SlvmOneNativeTable::FindEntry(int classNumber)
{
    Entry* end = m_entries + kClassCount;
    Entry* entry = std::lower_bound(
        m_entries, end, classNumber, [](const Entry& entry, int number) { return entry.classNumber < number; });
    return entry != end && entry->classNumber == classNumber ? entry : nullptr;
}

void SlvmOneNativeTable::SetNativeClass(int classNumber, NativeRoutine procedure)
{
    if (Entry* entry = FindEntry(classNumber))
        entry->procedure = procedure;
}

NativeRoutine SlvmOneNativeTable::Find(int classNumber) const
{
    const Entry* entry = const_cast<SlvmOneNativeTable*>(this)->FindEntry(classNumber);
    return entry ? entry->procedure : nullptr;
}

void CreateNativeScriptObject(CorePlayer* player, int classNumber, int method, bool constructor, ScriptValue& result)
{
    const NativeRoutine procedure = SlvmOne::Of(*player).natives.Find(classNumber);
    if (!procedure)
        return;
    ScriptObject* function = ScriptObject::Create(player);
    function->SetNativeFunction(procedure);
    function->SetNativeData(uintptr_t(uint32_t(method)));
    player->SetObjectClass(function, player->known.function, true);
    if (constructor) {
        ScriptObject* prototype = player->NewObject();
        prototype->SetMember(player->known.constructor, ScriptValue::FromObject(function), kDontEnum | kDontDelete);
        function->SetMember(player->known.prototype, ScriptValue::FromObject(prototype), kDontEnum | kDontDelete);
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
    const NativeRoutine objectProcedure = SlvmOne::Of(*player).natives.Find(kObjectClass);
    const auto define = [player, global](const ScriptValue& name, NativeRoutine routine, int method) {
        ScriptObject* function = ScriptObject::Create(player);
        function->SetNativeFunction(routine);
        function->SetNativeData(uintptr_t(method));
        global->SetMember(name, ScriptValue::FromObject(function), kDontEnum);
        return function;
    };
    ScriptObject* constructors[2];
    ScriptObject* prototypes[2];
    const ScriptValue* const names[] = { &player->known.object, &player->known.function };
    for (int i = 0; i < 2; i++) {
        constructors[i] = define(*names[i], objectProcedure, kObjectConstructor);
        prototypes[i] = ScriptObject::Create(player);
        prototypes[i]->SetMember(
            player->known.constructor, ScriptValue::FromObject(constructors[i]), kDontEnum | kDontDelete);
        constructors[i]->SetMember(
            player->known.prototype, ScriptValue::FromObject(prototypes[i]), kDontEnum | kDontDelete);
    }
    prototypes[1]->SetProto(prototypes[0], 0);
    ScriptObject* const functions[]
        = { constructors[0], constructors[1], define(player->MakeName("SLnative"), SLnativeFunction, 0),
              define(player->MakeName("SLconstructor"), SLnativeFunction, 1) };
    for (ScriptObject* function : functions)
        player->SetObjectClass(function, player->known.function, true);
    player->SetObjectClass(global, player->known.object);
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
    ScriptObject* object = call->argumentCount >= 3 ? player->ToObject(call->arguments[0]) : nullptr;
    if (!object)
        return;
    const int classNumber = player->ToInteger(call->arguments[1]);
    CharString list;
    player->ToStringInto(call->arguments[2], list);
    // The numbers wrap like those of the functions that they make.
    uint32_t method = call->argumentCount >= 4 ? uint32_t(player->ToInteger(call->arguments[3])) : 0;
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
        object->AddGetterSetter(player->MakeName(name), function.GetObject(), setter.GetObject(), attributes);
        method += 2;
    }
}

// SLSetPropFlags
void PropFlagsDispatchProc(NativeCallRecord* call)
{
    CorePlayer* player = call->player;
    ScriptObject* object = call->argumentCount >= 3 ? player->ToObject(call->arguments[0]) : nullptr;
    if (!object || object->IsForeign())
        return;
    const int set = player->ToInteger(call->arguments[2]) & 0xffff;
    const int clear = call->argumentCount > 3 ? player->ToInteger(call->arguments[3]) & 0xffff : 0;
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
    player->ToStringInto(call->arguments[1], list);
    NameList names(list);
    while (names.Next(name)) {
        if (ScriptProperty* property = object->FindProperty(player->MakeName(name.Text()), false))
            apply(property);
    }
}

void SetupContextDispatchProc(NativeCallRecord* call)
{
    const ActionFrame* frame = call->player->actionFrame;
    call->result = ScriptValue::FromBoolean(frame && frame->isSetupContext);
}
