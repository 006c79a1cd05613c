#pragma once

struct NativeCallRecord;

// The native side of System.capabilities: method 0 fills the object, 1 is the getter of
// "_internal".
void CapabilitiesDispatchProc(NativeCallRecord* call);
