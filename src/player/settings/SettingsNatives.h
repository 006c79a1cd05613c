#pragma once

struct NativeCallRecord;

// The natives behind System's settings for SL1 and SL2 scripts.
//   0 showSettings; exactSettings and useCodepage: getters 1 and 3, setters 2 and 4
void DispatchSystemNative(NativeCallRecord* call);
void DispatchEmptyNative(NativeCallRecord* call); // a class without natives
