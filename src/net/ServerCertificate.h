#pragma once

#include "memory/FixedSizeHeap.h"

#include <memory>
#include <security.h>
#include <string>
#include <windows.h>

class TlsLibrary;

// What a script can read of a server's certificate. It outlives the connection.
struct ServerCertificate : FixedObject {
    enum Name { kIssuer, kSubject };

    ServerCertificate(const TlsLibrary& library, PCCERT_CONTEXT certificate);

    // "C=NL, O=Firm, CN=name"; empty when the certificate has no such name.
    const std::u16string& NameText(Name name) const { return name == kIssuer ? issuer : subject; }
    // The first value under "CN", "O", "OU", "L", "S" or "C"; false without one.
    bool FindNameField(Name name, const char16_t* key, std::u16string& value) const;

    std::string encoded;            // DER
    int version;                    // 1 to 3
    std::string serialNumber;       // the highest byte first
    std::string signatureAlgorithm; // "1.2.840.113549.1.1.11"
    std::string signatureParameters;
    std::string keyAlgorithm;
    std::string key;
    std::string issuerUniqueId;  // empty when absent
    std::string subjectUniqueId; // empty when absent
    SYSTEMTIME notBefore = {};   // UTC
    SYSTEMTIME notAfter = {};
    std::u16string issuer;
    std::u16string subject;
};
using ServerCertificateRef = std::shared_ptr<const ServerCertificate>;
