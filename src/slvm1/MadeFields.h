#pragma once

class CorePlayer;
class RichEdit;
struct NativeCallRecord;
struct TextFormatData;

// Fields and formats that scripts of SL1 and SL2 make.

void CreateTextField(NativeCallRecord* call);
void RemoveTextField(CorePlayer& player, RichEdit& field); // the movie's own stay
// Answers the call with the size that its text has in the format.
void GetTextExtent(NativeCallRecord* call, const TextFormatData& format);
// Makes a TextFormat object the result of the call. Null: the call has none.
TextFormatData* NewFormatObject(NativeCallRecord* call);
