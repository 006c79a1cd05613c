#pragma once

struct NativeCallRecord;

// What scripts are told: System.capabilities.version, and "$version" on main timelines.
inline constexpr char kPlayerVersion[] = "WIN 11,2,385,0";

// The native side of System.capabilities: method 0 fills the object, 1 is the getter of
// "_internal".
void CapabilitiesDispatchProc(NativeCallRecord* call);
