#pragma once

#include "player/CorePlayer.h"
#include "player/script/ScriptValues.h"
#include "slvm1/NativeArguments.h"

class SObject;
class ScriptThread;

// A running call on a clip.
struct ClipCall {
    NativeCallRecord* call;
    CorePlayer& player;
    ScriptThread* timeline;
    SObject* node;

    void Answer(double number) const { call->result = player.values.MakeNumberValue(number); }
    void AnswerBoolean(bool value) const { call->result = ScriptValue::FromBoolean(value); }
};

// Reads or sets one of a clip's properties.
void RunClipAccessor(const ClipCall& clip, int method);
