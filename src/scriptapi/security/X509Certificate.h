#pragma once

#include "net/ServerCertificate.h"
#include "scriptapi/PlayerObjects.h"

class ByteArrayObject;

// What a server's certificate says. It stays readable when the connection has ended.
class X509CertificateObject final : public PlayerScriptObject {
public:
    using PlayerScriptObject::PlayerScriptObject;

    static X509CertificateObject* make(MovieToplevel* toplevel, const ServerCertificateRef& certificate);

    // --- Natives. Numbers are hexadecimal; null stands for what the certificate doesn't have.

    uint32_t get_version() { return uint32_t(m_certificate->version); }
    String* get_serialNumber() { return digits(m_certificate->serialNumber); }
    String* get_signatureAlgorithmOID() { return identifier(m_certificate->signatureAlgorithm); }
    ByteArrayObject* get_signatureAlgorithmParams() { return bytes(m_certificate->signatureParameters); }
    VMObject* get_issuer() { return name(ServerCertificate::kIssuer); }
    VMObject* get_subject() { return name(ServerCertificate::kSubject); }
    VMObject* get_validNotBefore() { return date(m_certificate->notBefore); }
    VMObject* get_validNotAfter() { return date(m_certificate->notAfter); }
    String* get_subjectPublicKeyAlgorithmOID() { return identifier(m_certificate->keyAlgorithm); }
    String* get_subjectPublicKey() { return digits(m_certificate->key); }
    String* get_issuerUniqueID() { return digits(m_certificate->issuerUniqueId); }
    String* get_subjectUniqueID() { return digits(m_certificate->subjectUniqueId); }
    ByteArrayObject* get_encoded() { return bytes(m_certificate->encoded); }

private:
    String* digits(const std::string& number);
    String* identifier(const std::string& numbers);
    ByteArrayObject* bytes(const std::string& content);
    VMObject* name(ServerCertificate::Name name);
    VMObject* date(const SYSTEMTIME& time);

    ServerCertificateRef m_certificate;
};

class X500DistinguishedNameObject final : public PlayerScriptObject {
public:
    using PlayerScriptObject::PlayerScriptObject;

    void setName(const ServerCertificateRef& certificate, ServerCertificate::Name name);

    // --- Natives

    String* get_commonName() { return field(u"CN"); }
    String* get_organizationName() { return field(u"O"); }
    String* get_organizationalUnitName() { return field(u"OU"); }
    String* get_localityName() { return field(u"L"); }
    String* get_stateOrProvinceName() { return field(u"S"); }
    String* get_countryName() { return field(u"C"); }
    String* toString();

private:
    String* field(const char16_t* key);

    ServerCertificateRef m_certificate;
    ServerCertificate::Name m_name = ServerCertificate::kSubject;
};
