#include "platform/kernel/Text.h"
#include "platform/net/Certificates.h"

static std::string KeyOf(const ASN1_OBJECT* object)
{
    static constexpr struct {
        int id;
        const char* key;
    } kKeys[] = { { NID_commonName, "CN" }, { NID_countryName, "C" }, { NID_localityName, "L" },
        { NID_stateOrProvinceName, "S" }, { NID_streetAddress, "STREET" }, { NID_organizationName, "O" },
        { NID_organizationalUnitName, "OU" }, { NID_title, "T" }, { NID_givenName, "G" }, { NID_initials, "I" },
        { NID_surname, "SN" }, { NID_domainComponent, "DC" }, { NID_pkcs9_emailAddress, "E" } };
    const int id = OBJ_obj2nid(object);
    for (const auto& each : kKeys) {
        if (each.id == id)
            return each.key;
    }
    char text[128] = {};
    OBJ_obj2txt(text, sizeof text, object, 1);
    return std::string("OID.") + text;
}

// In quotes when it could be taken for more than one value.
static std::string Quoted(const std::string& value)
{
    const bool isPlain = !value.empty() && value.front() != ' ' && value.back() != ' '
        && value.find_first_of(",+=\"\n<>#;") == std::string::npos;
    if (isPlain)
        return value;
    std::string quoted = "\"";
    for (const char c : value)
        quoted += c == '"' ? "\"\"" : std::string(1, c);
    return quoted + '"';
}

DWORD WINAPI CertNameToStrW(DWORD, const CERT_NAME_BLOB* name, DWORD, LPWSTR text, DWORD size)
{
    const unsigned char* position = name->pbData;
    const std::unique_ptr<X509_NAME, OpenSslFree<X509_NAME_free>> parsed(
        name->pbData ? d2i_X509_NAME(nullptr, &position, long(name->cbData)) : nullptr);
    std::string all;
    int set = -1;
    for (int i = 0; parsed && i < X509_NAME_entry_count(parsed.get()); i++) {
        const X509_NAME_ENTRY* entry = X509_NAME_get_entry(parsed.get(), i);
        unsigned char* value = nullptr;
        const int length = ASN1_STRING_to_UTF8(&value, X509_NAME_ENTRY_get_data(entry));
        if (length < 0)
            continue;
        if (!all.empty())
            all += X509_NAME_ENTRY_set(entry) == set ? " + " : ", ";
        set = X509_NAME_ENTRY_set(entry);
        all += KeyOf(X509_NAME_ENTRY_get_object(entry)) + "="
            + Quoted({ reinterpret_cast<char*>(value), size_t(length) });
        OPENSSL_free(value);
    }
    const std::u16string wide = ToUtf16(all);
    if (!text || !size)
        return DWORD(wide.size() + 1);
    const DWORD length = DWORD(wide.copy(text, size - 1));
    text[length] = 0;
    return length + 1;
}
