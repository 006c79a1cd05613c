#include "platform/net/Certificates.h"

#include "winbase.h"

#include <algorithm>
#include <cstring>
#include <openssl/x509v3.h>

// ---- Contexts

// The DER form of an object.
template <class T, class Encode> static std::string ToDer(const T* object, Encode encode)
{
    unsigned char* bytes = nullptr;
    const int size = object ? encode(object, &bytes) : 0;
    std::string der(reinterpret_cast<char*>(bytes), size > 0 ? size_t(size) : 0);
    OPENSSL_free(bytes);
    return der;
}

static FILETIME ToFileTime(const ASN1_TIME* time)
{
    tm parts = {};
    if (!time || !ASN1_TIME_to_tm(time, &parts))
        return {};
    const SYSTEMTIME system = { WORD(parts.tm_year + 1900), WORD(parts.tm_mon + 1), 0, WORD(parts.tm_mday),
        WORD(parts.tm_hour), WORD(parts.tm_min), WORD(parts.tm_sec), 0 };
    FILETIME result = {};
    SystemTimeToFileTime(&system, &result);
    return result;
}

Certificate::Certificate(X509Pointer x509)
    : CERT_CONTEXT {}
    , m_x509(std::move(x509))
{
    const CRYPT_DATA_BLOB encoded = Keep(ToDer(X509Of(), i2d_X509));
    dwCertEncodingType = X509_ASN_ENCODING;
    pbCertEncoded = encoded.pbData;
    cbCertEncoded = encoded.cbData;
    pCertInfo = &m_info;
    FillInfo();
    FillExtensions();
}

CRYPT_DATA_BLOB Certificate::Keep(std::string bytes)
{
    std::string& kept = m_kept.emplace_back(std::move(bytes));
    return { DWORD(kept.size()), reinterpret_cast<BYTE*>(kept.data()) };
}

CRYPT_BIT_BLOB Certificate::KeepBits(const ASN1_BIT_STRING* bits)
{
    if (!bits)
        return {};
    const CRYPT_DATA_BLOB bytes = Keep({ reinterpret_cast<const char*>(bits->data), size_t(bits->length) });
    return { bytes.cbData, bytes.pbData, DWORD(bits->flags & 7) };
}

LPSTR Certificate::KeepObjectId(const ASN1_OBJECT* object)
{
    char text[128] = {};
    OBJ_obj2txt(text, sizeof text, object, 1);
    return reinterpret_cast<char*>(Keep(text).pbData);
}

CRYPT_ALGORITHM_IDENTIFIER Certificate::KeepAlgorithm(const X509_ALGOR* algorithm)
{
    return { KeepObjectId(algorithm->algorithm), Keep(ToDer(algorithm->parameter, i2d_ASN1_TYPE)) };
}

void Certificate::FillInfo()
{
    X509* const x509 = X509Of();
    const ASN1_INTEGER* serial = X509_get0_serialNumber(x509);
    std::string number(reinterpret_cast<const char*>(serial->data), size_t(serial->length));
    std::reverse(number.begin(), number.end());
    m_info.dwVersion = DWORD(X509_get_version(x509));
    m_info.SerialNumber = Keep(number);
    m_info.SignatureAlgorithm = KeepAlgorithm(X509_get0_tbs_sigalg(x509));
    m_info.Issuer = Keep(ToDer(X509_get_issuer_name(x509), i2d_X509_NAME));
    m_info.Subject = Keep(ToDer(X509_get_subject_name(x509), i2d_X509_NAME));
    m_info.NotBefore = ToFileTime(X509_get0_notBefore(x509));
    m_info.NotAfter = ToFileTime(X509_get0_notAfter(x509));

    const unsigned char* key = nullptr;
    int keySize = 0;
    X509_ALGOR* algorithm = nullptr;
    if (X509_PUBKEY_get0_param(nullptr, &key, &keySize, &algorithm, X509_get_X509_PUBKEY(x509))) {
        const CRYPT_DATA_BLOB bytes = Keep({ reinterpret_cast<const char*>(key), size_t(keySize) });
        m_info.SubjectPublicKeyInfo = { KeepAlgorithm(algorithm), { bytes.cbData, bytes.pbData, 0 } };
    }
    const ASN1_BIT_STRING *issuerId = nullptr, *subjectId = nullptr;
    X509_get0_uids(x509, &issuerId, &subjectId);
    m_info.IssuerUniqueId = KeepBits(issuerId);
    m_info.SubjectUniqueId = KeepBits(subjectId);
}

void Certificate::FillExtensions()
{
    for (int i = 0; i < X509_get_ext_count(X509Of()); i++) {
        X509_EXTENSION* extension = X509_get_ext(X509Of(), i);
        const ASN1_OCTET_STRING* value = X509_EXTENSION_get_data(extension);
        m_extensions.push_back(
            { KeepObjectId(X509_EXTENSION_get_object(extension)), X509_EXTENSION_get_critical(extension),
                Keep({ reinterpret_cast<const char*>(value->data), size_t(value->length) }) });
    }
    m_info.cExtension = DWORD(m_extensions.size());
    m_info.rgExtension = m_extensions.data();
}

PCCERT_CONTEXT WINAPI CertCreateCertificateContext(DWORD, const BYTE* bytes, DWORD size)
{
    const unsigned char* position = bytes;
    X509Pointer x509(bytes ? d2i_X509(nullptr, &position, long(size)) : nullptr);
    return x509 ? new Certificate(std::move(x509)) : nullptr;
}

PCCERT_CONTEXT WINAPI CertDuplicateCertificateContext(PCCERT_CONTEXT certificate)
{
    if (certificate)
        Certificate::Of(certificate)->AddRef();
    return certificate;
}

BOOL WINAPI CertFreeCertificateContext(PCCERT_CONTEXT certificate)
{
    if (certificate)
        Certificate::Of(certificate)->Release();
    return TRUE;
}

// ---- What stands in a certificate

PCERT_EXTENSION WINAPI CertFindExtension(LPCSTR objectId, DWORD count, CERT_EXTENSION extensions[])
{
    for (DWORD i = 0; i < count; i++) {
        if (strcmp(extensions[i].pszObjId, objectId) == 0)
            return &extensions[i];
    }
    return nullptr;
}

BOOL WINAPI CertGetIntendedKeyUsage(DWORD, PCERT_INFO certificate, BYTE* usage, DWORD size)
{
    memset(usage, 0, size);
    SetLastError(ERROR_SUCCESS);
    const CERT_EXTENSION* extension = CertFindExtension("2.5.29.15", certificate->cExtension, certificate->rgExtension);
    if (!extension)
        return FALSE;
    const unsigned char* position = extension->Value.pbData;
    ASN1_BIT_STRING* bits = d2i_ASN1_BIT_STRING(nullptr, &position, long(extension->Value.cbData));
    if (bits)
        memcpy(usage, bits->data, std::min<size_t>(size, size_t(bits->length)));
    ASN1_BIT_STRING_free(bits);
    return TRUE; // an unreadable one allows nothing
}

BOOL WINAPI CryptDecodeObject(DWORD, LPCSTR type, const BYTE* bytes, DWORD size, DWORD, void* out, DWORD* outSize)
{
    auto* const info = static_cast<CERT_BASIC_CONSTRAINTS2_INFO*>(out);
    const unsigned char* position = bytes;
    if (type != X509_BASIC_CONSTRAINTS2 || *outSize < sizeof *info) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    BASIC_CONSTRAINTS* constraints = d2i_BASIC_CONSTRAINTS(nullptr, &position, long(size));
    if (!constraints) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    const long pathLength = constraints->pathlen ? ASN1_INTEGER_get(constraints->pathlen) : 0;
    *info = { constraints->ca != 0, constraints->pathlen != nullptr, DWORD(std::max(pathLength, 0l)) };
    *outSize = sizeof *info;
    BASIC_CONSTRAINTS_free(constraints);
    return TRUE;
}

// ---- Stores and chains

BOOL WINAPI CertCloseStore(HCERTSTORE store, DWORD)
{
    delete static_cast<CertificateStore*>(store);
    return TRUE;
}

PCCERT_CONTEXT WINAPI CertFindCertificateInStore(
    HCERTSTORE store, DWORD, DWORD, DWORD type, const void* parameter, PCCERT_CONTEXT previous)
{
    const auto& certificates = static_cast<CertificateStore*>(store)->certificates;
    size_t i = 0;
    if (previous) {
        while (i < certificates.size() && certificates[i].get() != Certificate::Of(previous)->X509Of())
            i++;
        i++;
        CertFreeCertificateContext(previous);
    }
    for (; i < certificates.size(); i++) {
        X509* const candidate = certificates[i].get();
        if (type == CERT_FIND_ISSUER_OF) {
            const X509* subject = Certificate::Of(static_cast<PCCERT_CONTEXT>(parameter))->X509Of();
            if (X509_NAME_cmp(X509_get_subject_name(candidate), X509_get_issuer_name(subject)) != 0)
                continue;
        }
        X509_up_ref(candidate);
        return new Certificate(X509Pointer(candidate));
    }
    return nullptr;
}

BOOL WINAPI CertVerifySubjectCertificateContext(PCCERT_CONTEXT subject, PCCERT_CONTEXT issuer, DWORD* flags)
{
    X509* const checked = Certificate::Of(subject)->X509Of();
    if (*flags & CERT_STORE_SIGNATURE_FLAG && issuer
        && X509_verify(checked, X509_get0_pubkey(Certificate::Of(issuer)->X509Of())) == 1)
        *flags &= ~CERT_STORE_SIGNATURE_FLAG;
    if (*flags & CERT_STORE_TIME_VALIDITY_FLAG && X509_cmp_current_time(X509_get0_notBefore(checked)) < 0
        && X509_cmp_current_time(X509_get0_notAfter(checked)) > 0)
        *flags &= ~CERT_STORE_TIME_VALIDITY_FLAG;
    return TRUE;
}
