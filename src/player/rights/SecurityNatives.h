#pragma once

struct NativeCallRecord;

// The natives behind the Security class of all scripts:
//   0 allowDomain, 1 allowInsecureDomain, 2 loadPolicyFile, 3 the sandboxType getter
void DispatchSystemSecurityNative(NativeCallRecord* call);
