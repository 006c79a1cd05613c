#pragma once

class ScriptObject;
struct NativeCallRecord;

// The native side of Camera (SlvmOneClass::kCamera).
void DispatchCameraNative(NativeCallRecord* call);
void AddCameraProperties(ScriptObject* camera); // to its prototype, once
