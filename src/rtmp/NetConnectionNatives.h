#pragma once

struct NativeCallRecord;

// The natives of NetConnection:
//   0 connect(url, ...), 1 close(), 2 call(name, responder, ...),
//   3 addHeader(name, mustUnderstand, value), 4 connectedProxyType, 5 usingTLS, 6 protocol,
//   200 the constructor's, 300 as 0, for SL3 content
void DispatchNetConnectionNative(NativeCallRecord* call);
