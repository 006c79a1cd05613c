#pragma once

struct NativeCallRecord;

// The natives of NetConnection:
//   0 connect(url, ...), 1 close(), 2 call(name, responder, ...), 4 connectedProxyType,
//   5 usingTLS, 6 protocol, 200 the constructor's
void DispatchNetConnectionNative(NativeCallRecord* call);
