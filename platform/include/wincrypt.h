#pragma once

#include "windef.h"

// Certificates and signed messages.

constexpr DWORD X509_ASN_ENCODING = 0x00000001;
constexpr DWORD PKCS_7_ASN_ENCODING = 0x00010000;

struct CRYPT_DATA_BLOB {
    DWORD cbData;
    BYTE* pbData;
};
using CRYPT_INTEGER_BLOB = CRYPT_DATA_BLOB;
using CRYPT_OBJID_BLOB = CRYPT_DATA_BLOB;
using CERT_NAME_BLOB = CRYPT_DATA_BLOB;

struct CRYPT_BIT_BLOB {
    DWORD cbData;
    BYTE* pbData;
    DWORD cUnusedBits;
};

struct CRYPT_ALGORITHM_IDENTIFIER {
    LPSTR pszObjId; // "1.2.840.113549.1.1.11"
    CRYPT_OBJID_BLOB Parameters;
};

struct CERT_PUBLIC_KEY_INFO {
    CRYPT_ALGORITHM_IDENTIFIER Algorithm;
    CRYPT_BIT_BLOB PublicKey;
};

struct CERT_EXTENSION {
    LPSTR pszObjId;
    BOOL fCritical;
    CRYPT_OBJID_BLOB Value;
};
using PCERT_EXTENSION = CERT_EXTENSION*;

struct CERT_INFO {
    DWORD dwVersion;                 // 0 for version 1
    CRYPT_INTEGER_BLOB SerialNumber; // the lowest byte first
    CRYPT_ALGORITHM_IDENTIFIER SignatureAlgorithm;
    CERT_NAME_BLOB Issuer;
    FILETIME NotBefore;
    FILETIME NotAfter;
    CERT_NAME_BLOB Subject;
    CERT_PUBLIC_KEY_INFO SubjectPublicKeyInfo;
    CRYPT_BIT_BLOB IssuerUniqueId;
    CRYPT_BIT_BLOB SubjectUniqueId;
    DWORD cExtension;
    PCERT_EXTENSION rgExtension;
};
using PCERT_INFO = CERT_INFO*;

using HCERTSTORE = void*;

struct CERT_CONTEXT {
    DWORD dwCertEncodingType;
    BYTE* pbCertEncoded;
    DWORD cbCertEncoded;
    PCERT_INFO pCertInfo;
    HCERTSTORE hCertStore;
};
using PCCERT_CONTEXT = const CERT_CONTEXT*;

// ---- certificates. Each context handed out is given back with CertFreeCertificateContext.

// Null for bytes that are no certificate.
PCCERT_CONTEXT WINAPI CertCreateCertificateContext(DWORD encoding, const BYTE* bytes, DWORD size);
PCCERT_CONTEXT WINAPI CertDuplicateCertificateContext(PCCERT_CONTEXT certificate);
BOOL WINAPI CertFreeCertificateContext(PCCERT_CONTEXT certificate); // null is ignored

BOOL WINAPI CertCloseStore(HCERTSTORE store, DWORD flags);

constexpr DWORD CERT_FIND_ANY = 0;
constexpr DWORD CERT_FIND_ISSUER_OF = 12 << 16; // of the context given; names are compared

// The next one behind previous, which is given back in any case.
PCCERT_CONTEXT WINAPI CertFindCertificateInStore(
    HCERTSTORE store, DWORD encoding, DWORD flags, DWORD type, const void* parameter, PCCERT_CONTEXT previous);

constexpr DWORD CERT_STORE_SIGNATURE_FLAG = 0x1;
constexpr DWORD CERT_STORE_TIME_VALIDITY_FLAG = 0x2; // the subject's dates hold now

// Clears the flags of the checks that passed.
BOOL WINAPI CertVerifySubjectCertificateContext(PCCERT_CONTEXT subject, PCCERT_CONTEXT issuer, DWORD* flags);

#define szOID_BASIC_CONSTRAINTS2 "2.5.29.19"

PCERT_EXTENSION WINAPI CertFindExtension(LPCSTR objectId, DWORD count, CERT_EXTENSION extensions[]);

constexpr BYTE CERT_KEY_CERT_SIGN_KEY_USAGE = 0x04;

// The first bytes of the key usage. False, with the last error 0, when there is none.
BOOL WINAPI CertGetIntendedKeyUsage(DWORD encoding, PCERT_INFO certificate, BYTE* usage, DWORD size);

#define X509_BASIC_CONSTRAINTS2 (reinterpret_cast<LPCSTR>(static_cast<ULONG_PTR>(15)))

struct CERT_BASIC_CONSTRAINTS2_INFO {
    BOOL fCA;
    BOOL fPathLenConstraint;
    DWORD dwPathLenConstraint;
};

// Knows X509_BASIC_CONSTRAINTS2.
BOOL WINAPI CryptDecodeObject(
    DWORD encoding, LPCSTR type, const BYTE* bytes, DWORD size, DWORD flags, void* out, DWORD* outSize);

// ---- signed messages

struct CRYPT_VERIFY_MESSAGE_PARA {
    DWORD cbSize;
    DWORD dwMsgAndCertEncodingType;
    ULONG_PTR hCryptProv;
    void* pfnGetSignerCertificate;
    void* pvGetArg;
};
using PCRYPT_VERIFY_MESSAGE_PARA = CRYPT_VERIFY_MESSAGE_PARA*;

// Checks the signature over the content with the signer's own certificate and hands out
// both; whether that certificate is to be trusted is for the caller to find out. Without
// a buffer only the size of the content is answered.
BOOL WINAPI CryptVerifyMessageSignature(PCRYPT_VERIFY_MESSAGE_PARA parameters, DWORD signer, const BYTE* message,
    DWORD messageSize, BYTE* content, DWORD* contentSize, PCCERT_CONTEXT* certificate);
// The certificates that a message carries.
HCERTSTORE WINAPI CryptGetMessageCertificates(
    DWORD encoding, ULONG_PTR provider, DWORD flags, const BYTE* message, DWORD size);

// ---- chains

constexpr LPCSTR CERT_STORE_PROV_MEMORY = "Memory";

// Stores in memory only.
HCERTSTORE WINAPI CertOpenStore(
    LPCSTR provider, DWORD encoding, ULONG_PTR cryptProvider, DWORD flags, const void* parameter);

constexpr DWORD CERT_STORE_ADD_ALWAYS = 4;

BOOL WINAPI CertAddEncodedCertificateToStore(
    HCERTSTORE store, DWORD encoding, const BYTE* bytes, DWORD size, DWORD disposition, PCCERT_CONTEXT* added);

// Of a chain's dwErrorStatus
constexpr DWORD CERT_TRUST_IS_NOT_TIME_VALID = 0x00000001; // before its time, too
constexpr DWORD CERT_TRUST_IS_REVOKED = 0x00000004;
constexpr DWORD CERT_TRUST_IS_NOT_SIGNATURE_VALID = 0x00000008;
constexpr DWORD CERT_TRUST_IS_NOT_VALID_FOR_USAGE = 0x00000010;
constexpr DWORD CERT_TRUST_IS_UNTRUSTED_ROOT = 0x00000020;
constexpr DWORD CERT_TRUST_INVALID_EXTENSION = 0x00000100;
constexpr DWORD CERT_TRUST_INVALID_BASIC_CONSTRAINTS = 0x00000400;
constexpr DWORD CERT_TRUST_IS_PARTIAL_CHAIN = 0x00010000; // an issuer isn't known

struct CERT_TRUST_STATUS {
    DWORD dwErrorStatus;
    DWORD dwInfoStatus;
};

struct CERT_CHAIN_ELEMENT {
    DWORD cbSize;
    PCCERT_CONTEXT pCertContext;
    CERT_TRUST_STATUS TrustStatus;
};

struct CERT_SIMPLE_CHAIN {
    DWORD cbSize;
    CERT_TRUST_STATUS TrustStatus;
    DWORD cElement;
    CERT_CHAIN_ELEMENT** rgpElement; // the certificate asked about first
};

struct CERT_CHAIN_CONTEXT {
    DWORD cbSize;
    CERT_TRUST_STATUS TrustStatus;
    DWORD cChain;
    CERT_SIMPLE_CHAIN** rgpChain;
};
using PCCERT_CHAIN_CONTEXT = const CERT_CHAIN_CONTEXT*;

struct CERT_CHAIN_PARA {
    DWORD cbSize;
};

// For a server's certificate, up to the system's roots; the store only helps to find
// issuers. Revocation: what came with the certificate.
BOOL WINAPI CertGetCertificateChain(void* engine, PCCERT_CONTEXT certificate, FILETIME* time, HCERTSTORE store,
    CERT_CHAIN_PARA* parameters, DWORD flags, void* reserved, PCCERT_CHAIN_CONTEXT* chain);
void WINAPI CertFreeCertificateChain(PCCERT_CHAIN_CONTEXT chain);

#define CERT_CHAIN_POLICY_SSL (reinterpret_cast<LPCSTR>(static_cast<ULONG_PTR>(4)))
constexpr DWORD CERT_CHAIN_POLICY_ALLOW_UNKNOWN_CA_FLAG = 0x00000010;
constexpr DWORD AUTHTYPE_SERVER = 2;

struct SSL_EXTRA_CERT_CHAIN_POLICY_PARA {
    DWORD cbSize;
    DWORD dwAuthType;
    DWORD fdwChecks;
    LPCWSTR pwszServerName;
};

struct CERT_CHAIN_POLICY_PARA {
    DWORD cbSize;
    DWORD dwFlags;
    void* pvExtraPolicyPara;
};

struct CERT_CHAIN_POLICY_STATUS {
    DWORD cbSize;
    DWORD dwError; // 0 or one of the following
};

constexpr DWORD TRUST_E_CERT_SIGNATURE = 0x80096004;
constexpr DWORD CERT_E_EXPIRED = 0x800B0101; // or not yet valid
constexpr DWORD CERT_E_MALFORMED = 0x800B0108;
constexpr DWORD CERT_E_UNTRUSTEDROOT = 0x800B0109;
constexpr DWORD CERT_E_CHAINING = 0x800B010A;
constexpr DWORD CERT_E_REVOKED = 0x800B010C;
constexpr DWORD CERT_E_CN_NO_MATCH = 0x800B010F;
constexpr DWORD CERT_E_WRONG_USAGE = 0x800B0110;

// Knows CERT_CHAIN_POLICY_SSL.
BOOL WINAPI CertVerifyCertificateChainPolicy(
    LPCSTR policy, PCCERT_CHAIN_CONTEXT chain, CERT_CHAIN_POLICY_PARA* parameters, CERT_CHAIN_POLICY_STATUS* status);

constexpr DWORD CERT_X500_NAME_STR = 3; // "C=NL, O=Firm, CN=name"

// Characters with the closing zero; without a buffer how many it takes.
DWORD WINAPI CertNameToStrW(DWORD encoding, const CERT_NAME_BLOB* name, DWORD form, LPWSTR text, DWORD size);

// ---- random numbers

using HCRYPTPROV = ULONG_PTR;
constexpr DWORD PROV_RSA_FULL = 1;
constexpr DWORD CRYPT_VERIFYCONTEXT = 0xF0000000;

BOOL WINAPI CryptAcquireContextA(HCRYPTPROV* provider, LPCSTR container, LPCSTR name, DWORD type, DWORD flags);
BOOL WINAPI CryptReleaseContext(HCRYPTPROV provider, DWORD flags);
BOOL WINAPI CryptGenRandom(HCRYPTPROV provider, DWORD length, BYTE* buffer);
