#pragma once

struct NativeCallRecord;

// The natives of XMLSocket, which exchanges texts that end with a zero byte:
//   0 connect(host, port), 1 send(value), 2 close()
void DispatchXMLSocketNative(NativeCallRecord* call);
