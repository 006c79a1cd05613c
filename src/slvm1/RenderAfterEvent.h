#pragma once

struct NativeCallRecord;

// The native side of updateAfterEvent (SlvmOneClass::kUpdateAfterEvent): the event that runs the script now is
// followed by a picture at once, not only with the next frame.
void SetRenderAfterEventFlag(NativeCallRecord* call);
