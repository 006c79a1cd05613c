#pragma once

class ScriptObject;
struct NativeCallRecord;

// The native side of Camera (class 2102).
void DispatchCameraNative(NativeCallRecord* call);
void AddCameraProperties(ScriptObject* camera); // to its prototype, once
