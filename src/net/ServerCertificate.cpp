#include "net/ServerCertificate.h"

#include "net/TlsLibrary.h"

#include <algorithm>
#include <string_view>

static std::string Bytes(const BYTE* bytes, DWORD count)
{
    return count ? std::string(reinterpret_cast<const char*>(bytes), count) : std::string();
}

static std::u16string TextOf(const TlsLibrary& library, const CERT_NAME_BLOB& name)
{
    const DWORD length = library.nameToText(X509_ASN_ENCODING, &name, CERT_X500_NAME_STR, nullptr, 0);
    std::u16string text(length, 0);
    if (length <= 1)
        return {};
    library.nameToText(X509_ASN_ENCODING, &name, CERT_X500_NAME_STR, text.data(), length);
    text.pop_back(); // the closing zero
    return text;
}

ServerCertificate::ServerCertificate(const TlsLibrary& library, PCCERT_CONTEXT certificate)
{
    const CERT_INFO& info = *certificate->pCertInfo;
    encoded = Bytes(certificate->pbCertEncoded, certificate->cbCertEncoded);
    version = int(info.dwVersion) + 1;
    serialNumber = Bytes(info.SerialNumber.pbData, info.SerialNumber.cbData);
    std::reverse(serialNumber.begin(), serialNumber.end());
    signatureAlgorithm = info.SignatureAlgorithm.pszObjId;
    signatureParameters = Bytes(info.SignatureAlgorithm.Parameters.pbData, info.SignatureAlgorithm.Parameters.cbData);
    keyAlgorithm = info.SubjectPublicKeyInfo.Algorithm.pszObjId;
    key = Bytes(info.SubjectPublicKeyInfo.PublicKey.pbData, info.SubjectPublicKeyInfo.PublicKey.cbData);
    issuerUniqueId = Bytes(info.IssuerUniqueId.pbData, info.IssuerUniqueId.cbData);
    subjectUniqueId = Bytes(info.SubjectUniqueId.pbData, info.SubjectUniqueId.cbData);
    FileTimeToSystemTime(&info.NotBefore, &notBefore);
    FileTimeToSystemTime(&info.NotAfter, &notAfter);
    issuer = TextOf(library, info.Issuer);
    subject = TextOf(library, info.Subject);
}

// Reads the text of a name: "KEY=value, KEY="quoted, ""value""" + KEY=value".
bool ServerCertificate::FindNameField(Name name, const char16_t* wanted, std::u16string& value) const
{
    std::u16string_view rest = NameText(name);
    while (!rest.empty()) {
        const size_t equals = rest.find(u'=');
        if (equals == rest.npos)
            return false;
        const std::u16string_view fieldKey = rest.substr(0, equals);
        rest.remove_prefix(equals + 1);
        value.clear();
        if (rest.starts_with(u'"')) {
            size_t i = 1;
            for (; i < rest.size() && (rest[i] != u'"' || rest.substr(i).starts_with(u"\"\"")); i++) {
                if (rest[i] == u'"')
                    i++;
                value += rest[i];
            }
            rest.remove_prefix(std::min(i + 1, rest.size()));
        } else {
            // A plain value holds neither "," nor "+".
            const size_t end = std::min(rest.find_first_of(u",+"), rest.size());
            value = rest.substr(0, end < rest.size() && rest[end] == u'+' ? end - 1 : end);
            rest.remove_prefix(end);
        }
        if (fieldKey == wanted)
            return true;
        rest.remove_prefix(std::min(rest.find_first_not_of(u" ,+"), rest.size()));
    }
    return false;
}
