#pragma once

#include "player/script/NativeCallers.h"
#include "slvm1/ScriptValue.h"

#include <cstddef>
#include <cstdint>

// Who may call the methods of a class: all the same, or some of them only this one.
class MethodCallers {
public:
    struct Method {
        int number;
        NativeCallers callers;
    };

    constexpr MethodCallers(NativeCallers all)
        : m_others(all)
    {
    }
    template <size_t count>
    constexpr MethodCallers(const Method (&restricted)[count]) // which live as long as the program
        : m_restricted(restricted)
        , m_count(count)
    {
    }
    NativeCallers Of(int method) const;

private:
    const Method* m_restricted = nullptr;
    size_t m_count = 0;
    NativeCallers m_others = NativeCallers::anybody;
};

// The built-in classes of SL1 and SL2 content are numbers, and so are their methods: a
// function object calls its class's procedure with the number of the method.
//
// Scripts reach every one of them with any "this" and any arguments, so a procedure checks
// what it was given before it touches native data.
class SlvmOneNativeTable {
public:
    struct Entry {
        int classNumber;
        NativeRoutine procedure;
        MethodCallers callers = NativeCallers::anybody;
    };

    SlvmOneNativeTable();

    // For classes of the folders above; before the first script runs.
    void SetNativeClass(int classNumber, NativeRoutine procedure, MethodCallers callers);
    const Entry* Find(int classNumber) const; // null for a number that no class has

private:
    static constexpr int kClassCount = 74;

    Entry m_entries[kClassCount]; // by ascending number
};

// A function object for a method; as a constructor it also gets a prototype. The result
// stays as it was when there is no such class.
void CreateNativeScriptObject(CorePlayer* player, int classNumber, int method, bool constructor, ScriptValue& result);

// Defines Object, Function, SLnative and SLconstructor; the setup movie does the rest.
void DefineNativeGlobals(CorePlayer* player, ScriptObject* global);

// A member name's version: "6", "7", "8", "9" or "10" in front of it hides the member from
// older content. Moves past it and answers the attribute.
int SkipVersionPrefix(const char*& name);

// The procedures of this folder's classes, by class number.
void PropFlagsDispatchProc(NativeCallRecord* call);             // 1
void SetupContextDispatchProc(NativeCallRecord* call);          // 2
void ConversionDispatchProc(NativeCallRecord* call);            // 3
void SetNativeDispatchProc(NativeCallRecord* call);             // 4
void MouseDispatchProc(NativeCallRecord* call);                 // 5
void ImeDispatchProc(NativeCallRecord* call);                   // 13
void PolicyResolverDispatchProc(NativeCallRecord* call);        // 15
void GlobalDispatchProc(NativeCallRecord* call);                // 100
void ObjectDispatchProc(NativeCallRecord* call);                // 101
void LetterCaseDispatchProc(NativeCallRecord* call);            // 102
void DateDispatchProc(NativeCallRecord* call);                  // 103
void ButtonDispatchProc(NativeCallRecord* call);                // 105
void NumberDispatchProc(NativeCallRecord* call);                // 106
void BooleanDispatchProc(NativeCallRecord* call);               // 107
void PrintJobDispatchProc(NativeCallRecord* call);              // 111
void MovieClipLoaderDispatchProc(NativeCallRecord* call);       // 112
void MathDispatchProc(NativeCallRecord* call);                  // 200
void TimerDispatchProc(NativeCallRecord* call);                 // 250
void StringDispatchProc(NativeCallRecord* call);                // 251
void ArrayDispatchProc(NativeCallRecord* call);                 // 252
void XmlDispatchProc(NativeCallRecord* call);                   // 253
void XmlTokensDispatchProc(NativeCallRecord* call);             // 300
void LoadDispatchProc(NativeCallRecord* call);                  // 301
void SoundDispatchProc(NativeCallRecord* call);                 // 500
void SelectionDispatchProc(NativeCallRecord* call);             // 600
void StageDispatchProc(NativeCallRecord* call);                 // 666
void ColorDispatchProc(NativeCallRecord* call);                 // 700
void KeyDispatchProc(NativeCallRecord* call);                   // 800
void MovieClipDispatchProc(NativeCallRecord* call);             // 900
void DrawingDispatchProc(NativeCallRecord* call);               // 901
void ClipboardDispatchProc(NativeCallRecord* call);             // 1066
void TextSnapshotDispatchProc(NativeCallRecord* call);          // 1067
void BitmapDataDispatchProc(NativeCallRecord* call);            // 1100
void DropShadowFilterDispatchProc(NativeCallRecord* call);      // 1101
void BlurFilterDispatchProc(NativeCallRecord* call);            // 1102
void GlowFilterDispatchProc(NativeCallRecord* call);            // 1103
void ColorTransformDispatchProc(NativeCallRecord* call);        // 1105
void TransformDispatchProc(NativeCallRecord* call);             // 1106
void BevelFilterDispatchProc(NativeCallRecord* call);           // 1107
void GradientFilterDispatchProc(NativeCallRecord* call);        // 1108
void ConvolutionFilterDispatchProc(NativeCallRecord* call);     // 1109
void ColorMatrixFilterDispatchProc(NativeCallRecord* call);     // 1110
void DisplacementMapFilterDispatchProc(NativeCallRecord* call); // 1111
void BitmapFilterDispatchProc(NativeCallRecord* call);          // 1112
void PageSupportDispatchProc(NativeCallRecord* call);           // 2198
void ServiceChannelDispatchProc(NativeCallRecord* call);        // 2341
void AssetCacheDispatchProc(NativeCallRecord* call);            // 2401
void ActionGeneratorDispatchProc(NativeCallRecord* call);       // 2800
void TestConfigurationDispatchProc(NativeCallRecord* call);     // 2900
