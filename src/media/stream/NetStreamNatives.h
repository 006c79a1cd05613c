#pragma once

struct NativeCallRecord;

// The native sides of NetStream (class 2101) and of Video (667).
void DispatchNetStreamNative(NativeCallRecord* call);
void DispatchVideoNative(NativeCallRecord* call);
