#pragma once

struct NativeCallRecord;

// The natives of TextRenderer:
//   0 the constructor, 1 setAdvancedAntialiasingTable(font, style, color, rows),
//   2 and 3 the anti-aliasing of the movie's texts: "on", "off" or "default",
//   4 and 5 maxLevel, 10 and 11 displayMode
void DispatchTextRendererNative(NativeCallRecord* call);
