// Whether a server's certificate leads to a known root, and is the server's.

#include "platform/kernel/Text.h"
#include "platform/net/Certificates.h"

#include <deque>
#include <openssl/ocsp.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

namespace {

struct Chain : CERT_CHAIN_CONTEXT {
    ~Chain()
    {
        for (const CERT_CHAIN_ELEMENT& element : elements)
            CertFreeCertificateContext(element.pCertContext);
    }

    std::deque<CERT_CHAIN_ELEMENT> elements;
    std::vector<CERT_CHAIN_ELEMENT*> elementList;
    CERT_SIMPLE_CHAIN simple = {};
    CERT_SIMPLE_CHAIN* simpleList = &simple;
};

X509_STORE* SystemRoots()
{
    static X509_STORE* const roots = [] {
        X509_STORE* made = X509_STORE_new();
        if (made)
            X509_STORE_set_default_paths(made);
        return made;
    }();
    return roots;
}

DWORD TrustBitOf(int error)
{
    switch (error) {
    case X509_V_ERR_CERT_HAS_EXPIRED:
    case X509_V_ERR_CERT_NOT_YET_VALID:
        return CERT_TRUST_IS_NOT_TIME_VALID;
    case X509_V_ERR_CERT_REVOKED:
        return CERT_TRUST_IS_REVOKED;
    case X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT:
    case X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN:
    case X509_V_ERR_CERT_UNTRUSTED:
        return CERT_TRUST_IS_UNTRUSTED_ROOT;
    case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT:
    case X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY:
    case X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE:
        return CERT_TRUST_IS_PARTIAL_CHAIN;
    case X509_V_ERR_INVALID_PURPOSE:
        return CERT_TRUST_IS_NOT_VALID_FOR_USAGE;
    case X509_V_ERR_INVALID_CA:
    case X509_V_ERR_PATH_LENGTH_EXCEEDED:
    case X509_V_ERR_KEYUSAGE_NO_CERTSIGN:
        return CERT_TRUST_INVALID_BASIC_CONSTRAINTS;
    case X509_V_ERR_CERT_SIGNATURE_FAILURE:
    case X509_V_ERR_UNABLE_TO_DECRYPT_CERT_SIGNATURE:
    case X509_V_ERR_UNABLE_TO_DECODE_ISSUER_PUBLIC_KEY:
        return CERT_TRUST_IS_NOT_SIGNATURE_VALID;
    default:
        return CERT_TRUST_INVALID_EXTENSION;
    }
}

// Notes every fault and lets the check go on.
int NoteFault(int ok, X509_STORE_CTX* check)
{
    if (!ok)
        *static_cast<DWORD*>(X509_STORE_CTX_get_app_data(check)) |= TrustBitOf(X509_STORE_CTX_get_error(check));
    return 1;
}

void AddAll(STACK_OF(X509) * to, const CertificateStore& from)
{
    for (const X509Pointer& each : from.certificates)
        sk_X509_push(to, each.get());
}

void FillChain(Chain& chain, const Certificate& certificate, STACK_OF(X509) * found, DWORD faults)
{
    for (int i = 0; i < sk_X509_num(found); i++) {
        X509* const each = sk_X509_value(found, i);
        X509_up_ref(each);
        chain.elements.push_back({ sizeof(CERT_CHAIN_ELEMENT), new Certificate(X509Pointer(each)), {} });
        chain.elementList.push_back(&chain.elements.back());
    }
    if (!certificate.stapledStatus.empty() && sk_X509_num(found) > 1
        && SaysRevoked(certificate.stapledStatus, sk_X509_value(found, 0), sk_X509_value(found, 1)))
        faults |= CERT_TRUST_IS_REVOKED;
    chain.simple
        = { sizeof(CERT_SIMPLE_CHAIN), { faults, 0 }, DWORD(chain.elementList.size()), chain.elementList.data() };
    static_cast<CERT_CHAIN_CONTEXT&>(chain) = { sizeof(CERT_CHAIN_CONTEXT), { faults, 0 }, 1, &chain.simpleList };
}

// The text of the name, or of an address.
bool IsNamed(X509* certificate, const std::string& host)
{
    return X509_check_host(certificate, host.c_str(), host.size(), 0, nullptr) == 1
        || X509_check_ip_asc(certificate, host.c_str(), 0) == 1;
}

} // namespace

// The server has no use for claiming that its own certificate is revoked, so that is believed
// whatever key signed it.
bool SaysRevoked(const std::string& status, X509* certificate, X509* issuer)
{
    const unsigned char* position = reinterpret_cast<const unsigned char*>(status.data());
    const std::unique_ptr<OCSP_RESPONSE, OpenSslFree<OCSP_RESPONSE_free>> response(
        d2i_OCSP_RESPONSE(nullptr, &position, long(status.size())));
    const std::unique_ptr<OCSP_BASICRESP, OpenSslFree<OCSP_BASICRESP_free>> basic(
        response ? OCSP_response_get1_basic(response.get()) : nullptr);
    const std::unique_ptr<OCSP_CERTID, OpenSslFree<OCSP_CERTID_free>> id(
        basic ? OCSP_cert_to_id(nullptr, certificate, issuer) : nullptr);
    int answer = V_OCSP_CERTSTATUS_UNKNOWN;
    return id && OCSP_resp_find_status(basic.get(), id.get(), &answer, nullptr, nullptr, nullptr, nullptr) == 1
        && answer == V_OCSP_CERTSTATUS_REVOKED;
}

std::string StapledStatus(SSL* session)
{
    const unsigned char* status = nullptr;
    const long length = SSL_get_tlsext_status_ocsp_resp(session, &status);
    return status && length > 0 ? std::string(reinterpret_cast<const char*>(status), size_t(length)) : "";
}

HCERTSTORE WINAPI CertOpenStore(LPCSTR, DWORD, ULONG_PTR, DWORD, const void*)
{
    return new CertificateStore;
}

BOOL WINAPI CertAddEncodedCertificateToStore(
    HCERTSTORE store, DWORD, const BYTE* bytes, DWORD size, DWORD, PCCERT_CONTEXT* added)
{
    const unsigned char* position = bytes;
    X509Pointer x509(bytes ? d2i_X509(nullptr, &position, long(size)) : nullptr);
    if (!x509)
        return FALSE;
    if (added) {
        X509_up_ref(x509.get());
        *added = new Certificate(X509Pointer(x509.get()));
    }
    static_cast<CertificateStore*>(store)->certificates.push_back(std::move(x509));
    return TRUE;
}

BOOL WINAPI CertGetCertificateChain(void*, PCCERT_CONTEXT context, FILETIME*, HCERTSTORE store, CERT_CHAIN_PARA*, DWORD,
    void*, PCCERT_CHAIN_CONTEXT* result)
{
    const Certificate& certificate = *Certificate::Of(context);
    const std::unique_ptr<X509_STORE_CTX, OpenSslFree<X509_STORE_CTX_free>> check(X509_STORE_CTX_new());
    STACK_OF(X509)* const issuers = sk_X509_new_null();
    AddAll(issuers, certificate.sentWith);
    if (store)
        AddAll(issuers, *static_cast<CertificateStore*>(store));
    DWORD faults = 0;
    const bool isReady
        = SystemRoots() && check && X509_STORE_CTX_init(check.get(), SystemRoots(), certificate.X509Of(), issuers) == 1;
    if (isReady) {
        X509_STORE_CTX_set_purpose(check.get(), X509_PURPOSE_SSL_SERVER);
        X509_STORE_CTX_set_app_data(check.get(), &faults);
        X509_STORE_CTX_set_verify_cb(check.get(), NoteFault);
        if (X509_verify_cert(check.get()) != 1) // it broke off: some checks were never made
            faults |= CERT_TRUST_INVALID_EXTENSION;
        Chain* const chain = new Chain;
        FillChain(*chain, certificate, X509_STORE_CTX_get0_chain(check.get()), faults);
        *result = chain;
    }
    sk_X509_free(issuers);
    return isReady;
}

void WINAPI CertFreeCertificateChain(PCCERT_CHAIN_CONTEXT chain)
{
    delete static_cast<const Chain*>(chain);
}

BOOL WINAPI CertVerifyCertificateChainPolicy(
    LPCSTR, PCCERT_CHAIN_CONTEXT context, CERT_CHAIN_POLICY_PARA* parameters, CERT_CHAIN_POLICY_STATUS* status)
{
    const Chain& chain = *static_cast<const Chain*>(context);
    const auto* server = static_cast<const SSL_EXTRA_CERT_CHAIN_POLICY_PARA*>(parameters->pvExtraPolicyPara);
    DWORD faults = chain.TrustStatus.dwErrorStatus;
    if (parameters->dwFlags & CERT_CHAIN_POLICY_ALLOW_UNKNOWN_CA_FLAG)
        faults &= ~(CERT_TRUST_IS_UNTRUSTED_ROOT | CERT_TRUST_IS_PARTIAL_CHAIN);
    // The gravest first: what is wrong with the issuers, then with the certificate.
    static constexpr struct {
        DWORD fault;
        DWORD error;
    } kErrors[] = {
        { CERT_TRUST_IS_NOT_SIGNATURE_VALID, TRUST_E_CERT_SIGNATURE },
        { CERT_TRUST_IS_REVOKED, CERT_E_REVOKED },
        { CERT_TRUST_IS_UNTRUSTED_ROOT, CERT_E_UNTRUSTEDROOT },
        { CERT_TRUST_IS_PARTIAL_CHAIN, CERT_E_CHAINING },
        { CERT_TRUST_INVALID_BASIC_CONSTRAINTS, CERT_E_CHAINING },
        { CERT_TRUST_IS_NOT_VALID_FOR_USAGE, CERT_E_WRONG_USAGE },
        { CERT_TRUST_IS_NOT_TIME_VALID, CERT_E_EXPIRED },
        { ~DWORD(0), CERT_E_MALFORMED },
    };
    status->dwError = 0;
    for (const auto& each : kErrors) {
        if (faults & each.fault) {
            status->dwError = each.error;
            return TRUE;
        }
    }
    const std::string name = server ? ToUtf8(View(server->pwszServerName)) : std::string();
    X509* const first
        = chain.elementList.empty() ? nullptr : Certificate::Of(chain.elementList[0]->pCertContext)->X509Of();
    if (!first || name.empty() || !IsNamed(first, name))
        status->dwError = CERT_E_CN_NO_MATCH;
    return TRUE;
}
