#pragma once

class ScriptObject;
struct NativeCallRecord;
struct TextFormatData;

// The format that a TextFormat object of SL1 and SL2 content holds; null for any other.
TextFormatData* FormatOf(ScriptObject* object);
// Makes a TextFormat object the result of the call. Null: the call has none.
TextFormatData* NewFormatObject(NativeCallRecord* call);
