#pragma once

#include "memory/Address.h"

#include <cstdint>

class CharString;
class Collector;
class CorePlayer;
class SObject;
class ScriptObject;
class ScriptName;
class ScriptObjectRef;
class ScriptString;
class ScriptThread;

// The value word of SL1 and SL2 scripts: 3 bits say the kind, the others hold an
// integer, a constant or the address of a collected object.
//
// A slot may lie anywhere. In collected memory every store counts the references to
// objects and tells the collector; on the stack, in the player's value stacks and in
// the player itself it only writes the word, since the collector looks there. Callers need not know which it is.
class ScriptValue {
public:
    enum Kind : uint32_t {
        kInteger, // 29 bits, signed
        kNumber,  // a double in the collected heap
        kConstant,
        kClipRef, // the ScriptObjectRef of a display object's script object
        kString,
        kName, // an interned string: equal names are the same string
        kObject,
    };

    // The constants are whole words; GetKind answers the first three as they are.
    static constexpr uint32_t kUndefined = 2;
    static constexpr uint32_t kNull = 10;
    static constexpr uint32_t kFalse = 18;
    static constexpr uint32_t kTrue = 50;
    static constexpr uint32_t kBoolean = 18;

    static constexpr int32_t kMaxInteger = 268435455;
    static constexpr int32_t kMinInteger = -268435456;

    ScriptValue() = default;
    ScriptValue(const ScriptValue& other) { Store(other.m_word); }
    ~ScriptValue()
    {
        if (IsCounted(m_word))
            ReleaseSlot();
    }
    ScriptValue& operator=(const ScriptValue& other)
    {
        Store(other.m_word);
        return *this;
    }
    // A new value from a word, for the stack.
    static ScriptValue FromWord(uint32_t word)
    {
        ScriptValue value;
        value.m_word = word;
        return value;
    }
    // An object as it is, whichever content asks; never a clip's.
    static ScriptValue FromObject(const ScriptObject* object)
    {
        return FromWord(object ? ToWord(object) | kObject : kUndefined);
    }
    // The same for any object; a clip's becomes a reference to the clip.
    static ScriptValue Referring(ScriptObject* object);
    static ScriptValue FromName(const ScriptName* name) { return FromWord(name ? ToWord(name) | kName : kUndefined); }
    static ScriptValue FromBoolean(bool value) { return FromWord(value ? kTrue : kFalse); }
    uint32_t Word() const { return m_word; }
    void Trace(Collector* collector) const; // for the gcTrace of what holds it

    // ---- What it is

    uint32_t GetKind() const // a kind; for constants kUndefined, kNull or kBoolean
    {
        return (m_word & 7) == kConstant ? m_word & 0x1f : m_word & 7;
    }
    bool IsUndefined() const { return m_word == kUndefined; }
    bool IsNull() const { return m_word == kNull; }
    bool IsBoolean() const { return GetKind() == kBoolean; }
    bool IsInteger() const { return (m_word & 7) == kInteger; }
    bool IsNumber() const { return (m_word & 7) <= kNumber; }
    bool IsString() const { return (m_word & 6) == kString; } // a name is one too
    bool IsName() const { return (m_word & 7) == kName; }
    bool IsObject() const { return (m_word & 7) == kObject; }
    bool IsClipRef() const { return (m_word & 7) == kClipRef; }

    // The type test of strict equality: the two string kinds count as one, and so
    // do the two number kinds.
    static bool SameKind(const ScriptValue& a, const ScriptValue& b);

    // ---- What it holds; each value must be of the kind asked for

    int32_t GetInteger() const { return int32_t(m_word) >> 3; }
    double GetNumber() const; // of either number kind
    bool GetBoolean() const { return (m_word & 0x20) != 0; }
    ScriptObject* GetObject() const;
    ScriptObjectRef* GetClipRef() const;
    ScriptString* GetString() const;
    ScriptName* GetName() const;
    ScriptObject* GetReferred() const; // the object, or the clip's; null for any other value
    ScriptString* GetStringChecked() const { return GetString(); }
    // The display node that a clip reference or object stands for, else null.
    SObject* GetNativePeer() const;

    // New 8-bit copies of a string value for the caller to FixedFree, never null.
    char* CopyStringText() const; // in the string's own encoding
    char* CopyStringUtf8() const;

    // ---- Storing into a fresh slot

    ScriptValue& CopyRaw(const ScriptValue& other) // never counts
    {
        m_word = other.m_word;
        return *this;
    }
    ScriptValue& InitBoolean(bool value) { return Init(value ? kTrue : kFalse); }
    ScriptValue& InitInt(int32_t value, CorePlayer* player);
    ScriptValue& InitUint(uint32_t value, CorePlayer* player);
    ScriptValue& InitDouble(double value, CorePlayer* player);
    // Below version 6 the text is in the system code page. A null text gives the
    // empty string; below version 6 it changes nothing.
    ScriptValue& InitString8(CorePlayer* player, const CharString& text, int swfVersion);
    ScriptValue& InitCString(CorePlayer* player, const char* text, int swfVersion);
    ScriptValue& InitStringHandle(ScriptString* string);
    ScriptValue& InitStringOrName(ScriptString* string, bool isName);
    // Undefined for null, and when the running code may not access the object. The
    // object of a clip is held by its reference.
    ScriptValue& InitObject(ScriptObject* object);
    ScriptValue& InitMovieClipRef(ScriptThread* clip);
    ScriptValue& InitNewArray(CorePlayer* player);

    // ---- Replacing what a slot holds

    void Release() { Store(kUndefined); }
    void Assign(const ScriptValue& other) { Store(other.m_word); }
    void SetNull() { Store(kNull); }
    void SetBoolean(bool value) { Store(value ? kTrue : kFalse); }
    void SetInt(int32_t value, CorePlayer* player);
    void SetDouble(double value, CorePlayer* player);
    void SetString8(CorePlayer* player, const CharString& text, int swfVersion);
    void SetCString(CorePlayer* player, const char* text, int swfVersion);
    void SetStringHandle(ScriptString* string);
    void SetObject(ScriptObject* object);
    void SetNewObject(CorePlayer* player);

    // The names under which natives store into the slots of collected objects.
    void SetStringBarriered(ScriptString* string) { SetStringHandle(string); }
    void SetString8Barriered(CorePlayer* player, const CharString& text, int swfVersion)
    {
        SetString8(player, text, swfVersion);
    }
    void SetCStringBarriered(CorePlayer* player, const char* text, int swfVersion)
    {
        SetCString(player, text, swfVersion);
    }
    void SetDoubleBarriered(double value, CorePlayer* player) { SetDouble(value, player); }
    void SetObjectBarriered(ScriptObject* object) { SetObject(object); }

private:
    static bool IsPointer(uint32_t word) { return (word & 5) != 0; }
    static bool IsCounted(uint32_t word) { return (word & 6) == 6; }

    ScriptValue& Init(uint32_t word)
    {
        m_word = kUndefined;
        Store(word);
        return *this;
    }
    void Store(uint32_t word)
    {
        if (IsCounted(m_word) || IsPointer(word))
            StorePointer(word);
        else
            m_word = word;
    }
    void StorePointer(uint32_t word);
    void ReleaseSlot();

    uint32_t m_word = kUndefined;
};

static_assert(sizeof(ScriptValue) == 4);

// Compares two 8-bit texts by the rules of an SWF version: below 6 by the bytes (or
// double-byte characters) of the system code page, else by UTF-16 units.
int CompareActionStrings(const char* a, const char* b, int swfVersion);

// What a native routine gets for one call. It lies on the caller's stack.
struct NativeCallRecord {
    CorePlayer* player = nullptr;
    ScriptThread* thread = nullptr; // in whose context the call is made; may be null
    int32_t argumentCount = 0;
    ScriptValue* arguments = nullptr; // argument 0 first
    // Called to construct "thisValue", which is then the result of the call. A
    // routine that wants its own result clears this.
    uint8_t constructing = 0;
    ScriptValue result;
    ScriptValue thisValue;
    int32_t method = 0; // the native data of the function
    uint32_t reserved = 0;
    ScriptObject* function = nullptr;
};

using NativeRoutine = void (*)(NativeCallRecord* call);
