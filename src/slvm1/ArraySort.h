#pragma once

struct NativeCallRecord;
class ScriptObject;

// Array.sort and Array.sortOn.
void SortArray(NativeCallRecord* call, ScriptObject* array);
void SortArrayOn(NativeCallRecord* call, ScriptObject* array);

constexpr int kMaxArrayWork = 1 << 24; // elements that one method call goes through
