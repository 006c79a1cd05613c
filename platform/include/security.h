#pragma once

#include "wincrypt.h"

// TLS for callers that move the bytes themselves: from version 1.2 on, as a client.
// Nothing here looks at the server's certificate; the caller does, before a word passes.

using SECURITY_STATUS = LONG;

constexpr SECURITY_STATUS SEC_E_OK = 0;
constexpr SECURITY_STATUS SEC_I_CONTINUE_NEEDED = 0x00090312;
constexpr SECURITY_STATUS SEC_I_CONTEXT_EXPIRED = 0x00090317; // the peer has closed the session
constexpr SECURITY_STATUS SEC_E_INVALID_HANDLE = SECURITY_STATUS(0x80090301);
constexpr SECURITY_STATUS SEC_E_INTERNAL_ERROR = SECURITY_STATUS(0x80090304);
constexpr SECURITY_STATUS SEC_E_INVALID_TOKEN = SECURITY_STATUS(0x80090308);
constexpr SECURITY_STATUS SEC_E_MESSAGE_ALTERED = SECURITY_STATUS(0x8009030F);
constexpr SECURITY_STATUS SEC_E_INCOMPLETE_MESSAGE = SECURITY_STATUS(0x80090318); // more bytes are needed
constexpr SECURITY_STATUS SEC_E_ENCRYPT_FAILURE = SECURITY_STATUS(0x80090329);

struct SecHandle {
    ULONG_PTR dwLower;
    ULONG_PTR dwUpper;
};
using CredHandle = SecHandle;
using CtxtHandle = SecHandle;

constexpr ULONG SECBUFFER_EMPTY = 0;
constexpr ULONG SECBUFFER_DATA = 1;
constexpr ULONG SECBUFFER_TOKEN = 2;
constexpr ULONG SECBUFFER_EXTRA = 5; // bytes at the end of the input that weren't used
constexpr ULONG SECBUFFER_STREAM_TRAILER = 6;
constexpr ULONG SECBUFFER_STREAM_HEADER = 7;

struct SecBuffer {
    ULONG cbBuffer;
    ULONG BufferType;
    void* pvBuffer;
};

constexpr ULONG SECBUFFER_VERSION = 0;

struct SecBufferDesc {
    ULONG ulVersion;
    ULONG cBuffers;
    SecBuffer* pBuffers;
};

#define UNISP_NAME_A "Microsoft Unified Security Protocol Provider"
constexpr ULONG SECPKG_CRED_OUTBOUND = 2;

constexpr DWORD SCHANNEL_CRED_VERSION = 4;
constexpr DWORD SP_PROT_TLS1_2_CLIENT = 0x00000800;
constexpr DWORD SCH_CRED_MANUAL_CRED_VALIDATION = 0x00000008;
constexpr DWORD SCH_CRED_NO_DEFAULT_CREDS = 0x00000010;

struct SCHANNEL_CRED {
    DWORD dwVersion;
    DWORD grbitEnabledProtocols;
    DWORD dwFlags;
};

constexpr ULONG ISC_REQ_SEQUENCE_DETECT = 0x00000008;
constexpr ULONG ISC_REQ_REPLAY_DETECT = 0x00000004;
constexpr ULONG ISC_REQ_CONFIDENTIALITY = 0x00000010;
constexpr ULONG ISC_REQ_ALLOCATE_MEMORY = 0x00000100; // always so: output goes to FreeContextBuffer
constexpr ULONG ISC_REQ_STREAM = 0x00008000;

constexpr ULONG SECPKG_ATTR_STREAM_SIZES = 4;
constexpr ULONG SECPKG_ATTR_REMOTE_CERT_CONTEXT = 0x53; // a PCCERT_CONTEXT, its store the chain that was sent

struct SecPkgContext_StreamSizes {
    ULONG cbHeader;
    ULONG cbTrailer;
    ULONG cbMaximumMessage;
    ULONG cBuffers;
    ULONG cbBlockSize;
};

constexpr DWORD SCHANNEL_SHUTDOWN = 1;

SECURITY_STATUS WINAPI AcquireCredentialsHandleA(LPSTR principal, LPSTR package, ULONG use, void* logonId,
    void* authData, void* getKey, void* getKeyArgument, CredHandle* credential, void* expiry);
SECURITY_STATUS WINAPI FreeCredentialsHandle(CredHandle* credential);
// One step of the handshake. Input: the peer's bytes as a token and an empty buffer,
// which comes back as what is left of them.
SECURITY_STATUS WINAPI InitializeSecurityContextA(CredHandle* credential, CtxtHandle* context, LPSTR target,
    ULONG requirements, ULONG reserved1, ULONG dataRepresentation, SecBufferDesc* input, ULONG reserved2,
    CtxtHandle* newContext, SecBufferDesc* output, ULONG* attributes, void* expiry);
SECURITY_STATUS WINAPI DeleteSecurityContext(CtxtHandle* context);
SECURITY_STATUS WINAPI FreeContextBuffer(void* buffer);
SECURITY_STATUS WINAPI QueryContextAttributesA(CtxtHandle* context, ULONG attribute, void* value);
// Header, data and trailer lie one behind the other; what goes out may be shorter.
SECURITY_STATUS WINAPI EncryptMessage(CtxtHandle* context, ULONG quality, SecBufferDesc* message, ULONG sequence);
// One data buffer and three empty ones: the first record of the data is decrypted in
// place. The plain bytes come back as data, the rest as extra.
SECURITY_STATUS WINAPI DecryptMessage(CtxtHandle* context, SecBufferDesc* message, ULONG sequence, ULONG* quality);
// A token with SCHANNEL_SHUTDOWN: the next InitializeSecurityContext gives the closing notice.
SECURITY_STATUS WINAPI ApplyControlToken(CtxtHandle* context, SecBufferDesc* input);
