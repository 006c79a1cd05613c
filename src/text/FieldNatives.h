#pragma once

struct NativeCallRecord;

// Native classes of SL1 and SL2 content.
void DispatchTextFieldNative(NativeCallRecord* call);  // 104
void DispatchTextFormatNative(NativeCallRecord* call); // 110
void DispatchStyleSheetNative(NativeCallRecord* call); // 113
