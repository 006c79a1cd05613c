#pragma once

class CameraInstance;
struct NativeCallRecord;

// What SL1 and SL2 content does with the camera of a shared screen; it calls these by number.
// False: the method is none of them.
bool DispatchScreenNative(NativeCallRecord* call, const CameraInstance& camera);
