#pragma once

#include "player/script/ScriptValue.h"

#include <cstdint>

class CharString;
class CorePlayer;
struct IntPoint;
struct IntRect;
struct Matrix2D;

// What a player makes of the values of SL1 and SL2 scripts: conversions and comparisons by
// the rules of the version that runs, and new values and names.
class ScriptValues {
public:
    explicit ScriptValues(CorePlayer& player)
        : m_player(player)
    {
    }

    double ToNumber(const ScriptValue& value); // what is none counts as 0 in the sums of content below version 6
    double ToNumberOrNaN(const ScriptValue& value);
    int32_t ToInteger(const ScriptValue& value);
    bool ToBoolean(const ScriptValue& value);
    char* ToString(const ScriptValue& value); // for the caller to FixedFree
    void ToStringInto(const ScriptValue& value, CharString& out);
    ScriptValue ToScriptString(const ScriptValue& value);
    bool ToPrimitive(const ScriptValue& value, ScriptValue& out, int mode); // 0 default, 1 valueOf, 2 toString
    ScriptObject* ToObject(const ScriptValue& value);
    bool ToObjectValue(const ScriptValue& value, ScriptValue& out);
    ScriptValue ToName(const ScriptValue& value);

    ScriptValue MakeName(const char* text); // UTF-8
    ScriptValue MakeName(const char16_t* units, int count);
    ScriptValue MakeIndexName(int index); // its decimal digits
    ScriptValue MakeNumberValue(double value);
    ScriptValue BoxNumber(double value); // a value that only its copies are identical with
    ScriptValue MakeString(const char* text);
    ScriptValue MakeStringForVersion(const char* text, int swfVersion);

    bool Equals(const ScriptValue& a, const ScriptValue& b);
    int Less(const ScriptValue& a, const ScriptValue& b); // 1, 0, or -1 when a NaN is among them
    const char* TypeOf(const ScriptValue& value);

    // Objects that stand for geometry; false when a member is missing.
    bool ReadMatrixObject(const ScriptValue& value, Matrix2D& out);
    bool ReadPointObject(const ScriptValue& value, IntPoint& out);
    bool ReadRectangleObject(const ScriptValue& value, IntRect& out);

private:
    double Convert(const ScriptValue& value, double noNumber);

    CorePlayer& m_player;
};

// The eight numbers of a ColorTransform object: multipliers, then offsets, of red,
// green, blue and alpha. False for any other value.
bool ReadColorTransformValue(const ScriptValue& value, double out[8]);
