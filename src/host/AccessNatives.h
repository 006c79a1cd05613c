#pragma once

struct NativeCallRecord;

// The natives of SL1's Accessibility:
//   0 isActive(), 1 sendEvent(clip, childId, event, inessential), 2 updateProperties()
void DispatchAccessibilityNative(NativeCallRecord* call);
