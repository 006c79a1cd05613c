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
