#pragma once

class CorePlayer;
struct NativeCallRecord;
class ScriptObject;

// The class Microphone of SL1 and SL2 content.
void SetMicrophoneNatives(CorePlayer& player);
void DispatchMicrophoneNative(NativeCallRecord* call);
void AddMicrophoneProperties(ScriptObject* microphone); // to its prototype, once
