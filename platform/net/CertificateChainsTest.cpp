#include "platform/net/TrustedIdentity.h"

#include <gtest/gtest.h>

namespace {

const BYTE* Bytes(const std::string& text)
{
    return reinterpret_cast<const BYTE*>(text.data());
}

// What the check of a server's certificate says, with these certificates at hand.
DWORD Check(
    const TestIdentity& server, std::initializer_list<const TestIdentity*> known, const char16_t* host, DWORD flags = 0)
{
    const std::string der = server.Der();
    PCCERT_CONTEXT certificate = CertCreateCertificateContext(X509_ASN_ENCODING, Bytes(der), DWORD(der.size()));
    HCERTSTORE store = CertOpenStore(CERT_STORE_PROV_MEMORY, 0, 0, 0, nullptr);
    for (const TestIdentity* each : known) {
        const std::string bytes = each->Der();
        EXPECT_TRUE(CertAddEncodedCertificateToStore(
            store, X509_ASN_ENCODING, Bytes(bytes), DWORD(bytes.size()), CERT_STORE_ADD_ALWAYS, nullptr));
    }
    CERT_CHAIN_PARA wanted = { sizeof wanted };
    PCCERT_CHAIN_CONTEXT chain = nullptr;
    EXPECT_TRUE(CertGetCertificateChain(nullptr, certificate, nullptr, store, &wanted, 0, nullptr, &chain));
    EXPECT_EQ(chain->rgpChain[0]->cElement, 1 + known.size());
    SSL_EXTRA_CERT_CHAIN_POLICY_PARA extra = { sizeof extra, AUTHTYPE_SERVER, 0, host };
    CERT_CHAIN_POLICY_PARA policy = { sizeof policy, flags, &extra };
    CERT_CHAIN_POLICY_STATUS status = { sizeof status, 1 };
    EXPECT_TRUE(CertVerifyCertificateChainPolicy(CERT_CHAIN_POLICY_SSL, chain, &policy, &status));
    CertFreeCertificateChain(chain);
    CertCloseStore(store, 0);
    CertFreeCertificateContext(certificate);
    return status.dwError;
}

TEST(CertificateChains, SayWhatIsWrong)
{
    constexpr DWORD kAny = CERT_CHAIN_POLICY_ALLOW_UNKNOWN_CA_FLAG;
    const TestIdentity root("root"), other("root");
    const TestIdentity good("server", &root, "DNS:a.test,IP:127.0.0.1"), late("server", &root, "DNS:a.test", -9, -5);
    const TestIdentity early("server", &root, "DNS:a.test", 1000), below("below", &good, "DNS:a.test");
    EXPECT_EQ(Check(TrustedIdentity(), {}, u"localhost"), 0u);
    EXPECT_EQ(Check(good, { &root }, u"a.test"), CERT_E_UNTRUSTEDROOT);
    EXPECT_EQ(Check(good, {}, u"a.test"), CERT_E_CHAINING);
    EXPECT_EQ(Check(good, { &root }, u"a.test", kAny), 0u);
    EXPECT_EQ(Check(good, { &root }, u"127.0.0.1", kAny), 0u);
    EXPECT_EQ(Check(good, { &root }, u"b.test", kAny), CERT_E_CN_NO_MATCH);
    EXPECT_EQ(Check(good, { &root }, u"", kAny), CERT_E_CN_NO_MATCH);
    EXPECT_EQ(Check(late, { &root }, u"a.test", kAny), CERT_E_EXPIRED);
    EXPECT_EQ(Check(early, { &root }, u"a.test", kAny), CERT_E_EXPIRED);
    EXPECT_EQ(Check(good, { &other }, u"a.test", kAny), TRUST_E_CERT_SIGNATURE);
    // A server's certificate vouches for nobody.
    EXPECT_EQ(Check(below, { &good, &root }, u"a.test", kAny), CERT_E_CHAINING);
}

TEST(CertificateChains, NamesAsText)
{
    const TestIdentity identity("a");
    X509_NAME* name = X509_get_subject_name(identity.certificate.get());
    const auto add = [name](const char* key, const char* value, int set) {
        X509_NAME_add_entry_by_txt(name, key, MBSTRING_UTF8, reinterpret_cast<const BYTE*>(value), -1, -1, set);
    };
    add("O", "Firm, \"Co\"", 0);
    add("OU", "Caf\u00e9", -1);
    add("1.2.3.4", "x", 0);
    unsigned char* bytes = nullptr;
    const int size = i2d_X509_NAME(name, &bytes);
    const CERT_NAME_BLOB blob = { DWORD(size), bytes };
    const std::u16string text = u"CN=a, OU=Caf\u00e9 + O=\"Firm, \"\"Co\"\"\", OID.1.2.3.4=x";
    EXPECT_EQ(CertNameToStrW(X509_ASN_ENCODING, &blob, CERT_X500_NAME_STR, nullptr, 0), text.size() + 1);
    char16_t out[100];
    EXPECT_EQ(CertNameToStrW(X509_ASN_ENCODING, &blob, CERT_X500_NAME_STR, out, 100), text.size() + 1);
    EXPECT_TRUE(text == out);
    EXPECT_EQ(CertNameToStrW(X509_ASN_ENCODING, &blob, CERT_X500_NAME_STR, out, 3), 3u);
    EXPECT_TRUE(out == std::u16string(u"CN"));
    OPENSSL_free(bytes);
}

} // namespace
