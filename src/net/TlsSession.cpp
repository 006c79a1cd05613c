#include "net/TlsSession.h"

#include "net/TlsLibrary.h"

#include <algorithm>
#include <windows.h>

TlsSession::TlsSession(std::shared_ptr<const TlsLibrary> library)
    : m_keptLibrary(std::move(library))
    , m_library(*m_keptLibrary)
{
}

TlsSession::~TlsSession()
{
    if (m_context.dwLower)
        m_library.deleteContext(&m_context);
}

// ---- The handshake

long TlsSession::Advance(SecBufferDesc* input, std::string& out)
{
    constexpr ULONG kWanted = ISC_REQ_SEQUENCE_DETECT | ISC_REQ_REPLAY_DETECT | ISC_REQ_CONFIDENTIALITY
        | ISC_REQ_ALLOCATE_MEMORY | ISC_REQ_STREAM;
    SecBuffer token = { 0, SECBUFFER_TOKEN, nullptr };
    SecBufferDesc output = { SECBUFFER_VERSION, 1, &token };
    ULONG attributes = 0;
    CtxtHandle* const current = m_context.dwLower ? &m_context : nullptr;
    const SECURITY_STATUS status = m_library.initializeContext(m_library.Credential(), current, m_host.data(), kWanted,
        0, 0, input, 0, &m_context, &output, &attributes, nullptr);
    if (token.pvBuffer) {
        out.append(static_cast<const char*>(token.pvBuffer), token.cbBuffer);
        m_library.freeBuffer(token.pvBuffer);
    }
    return status;
}

bool TlsSession::Start(const char* host, std::string& out)
{
    m_host = host;
    if (m_host.size() > 2 && m_host.front() == '[' && m_host.back() == ']')
        m_host = m_host.substr(1, m_host.size() - 2);
    return !m_host.empty() && Advance(nullptr, out) == SEC_I_CONTINUE_NEEDED;
}

TlsSession::Progress TlsSession::Step(const char* bytes, size_t count, std::string& out)
{
    m_unread.append(bytes, count);
    SecBuffer buffers[]
        = { { ULONG(m_unread.size()), SECBUFFER_TOKEN, m_unread.data() }, { 0, SECBUFFER_EMPTY, nullptr } };
    SecBufferDesc input = { SECBUFFER_VERSION, 2, buffers };
    const long status = Advance(&input, out);
    if (status == SEC_E_INCOMPLETE_MESSAGE)
        return kGoesOn;
    const size_t left = buffers[1].BufferType == SECBUFFER_EXTRA ? buffers[1].cbBuffer : 0;
    m_unread.erase(0, m_unread.size() - left);
    return status == SEC_E_OK ? kDone : status == SEC_I_CONTINUE_NEEDED ? kGoesOn : kFailed;
}

// ---- The identity of the other end

static TlsResult ResultOf(DWORD error)
{
    switch (error) {
    case 0:
        return TlsResult::good;
    case CERT_E_EXPIRED:
        return TlsResult::expired;
    case CERT_E_CN_NO_MATCH:
        return TlsResult::nameMismatch;
    case CERT_E_UNTRUSTEDROOT:
        return TlsResult::unknownRoot;
    case CERT_E_REVOKED:
        return TlsResult::revoked;
    case CERT_E_CHAINING:
    case TRUST_E_CERT_SIGNATURE:
        return TlsResult::brokenChain;
    default:
        return TlsResult::invalid;
    }
}

static bool IsAmong(const std::vector<std::string>& certificates, PCCERT_CONTEXT wanted)
{
    const std::string bytes(reinterpret_cast<const char*>(wanted->pbCertEncoded), wanted->cbCertEncoded);
    return std::find(certificates.begin(), certificates.end(), bytes) != certificates.end();
}

static bool BeginsLater(PCCERT_CONTEXT certificate)
{
    SYSTEMTIME now;
    FILETIME time;
    GetSystemTime(&now);
    SystemTimeToFileTime(&now, &time);
    return CompareFileTime(&certificate->pCertInfo->NotBefore, &time) > 0;
}

TlsResult TlsSession::CheckServer(const TlsCertificates& known)
{
    PCCERT_CONTEXT certificate = nullptr;
    if (m_library.queryAttributes(&m_context, SECPKG_ATTR_REMOTE_CERT_CONTEXT, &certificate) != SEC_E_OK)
        return TlsResult::callFailed;
    m_certificate = std::make_shared<ServerCertificate>(m_library, certificate);
    TlsResult result = TlsResult::certificateCallFailed;
    if (HCERTSTORE store = m_library.openStore(CERT_STORE_PROV_MEMORY, 0, 0, 0, nullptr)) {
        for (const auto* list : { &known.trusted, &known.others }) {
            for (const std::string& each : *list)
                m_library.addToStore(store, X509_ASN_ENCODING, reinterpret_cast<const BYTE*>(each.data()),
                    DWORD(each.size()), CERT_STORE_ADD_ALWAYS, nullptr);
        }
        result = CheckChain(certificate, store, known);
        m_library.closeStore(store, 0);
    }
    m_library.freeCertificate(certificate);
    return result;
}

TlsResult TlsSession::CheckChain(PCCERT_CONTEXT certificate, HCERTSTORE store, const TlsCertificates& known) const
{
    CERT_CHAIN_PARA parameters = { sizeof parameters };
    PCCERT_CHAIN_CONTEXT chain = nullptr;
    if (!m_library.getChain(nullptr, certificate, nullptr, store, &parameters, 0, nullptr, &chain))
        return TlsResult::certificateCallFailed;
    bool isTrusted = false;
    bool isEarly = false;
    const CERT_SIMPLE_CHAIN& links = *chain->rgpChain[0];
    for (DWORD i = 0; i < links.cElement; i++) {
        isTrusted |= IsAmong(known.trusted, links.rgpElement[i]->pCertContext);
        isEarly |= BeginsLater(links.rgpElement[i]->pCertContext);
    }
    const std::u16string host(m_host.begin(), m_host.end()); // letters, digits and few signs
    SSL_EXTRA_CERT_CHAIN_POLICY_PARA server = { sizeof server, AUTHTYPE_SERVER, 0, host.c_str() };
    CERT_CHAIN_POLICY_PARA policy = { sizeof policy, isTrusted ? CERT_CHAIN_POLICY_ALLOW_UNKNOWN_CA_FLAG : 0, &server };
    CERT_CHAIN_POLICY_STATUS status = { sizeof status, 0 };
    TlsResult result = TlsResult::certificateCallFailed;
    if (m_library.verifyPolicy(CERT_CHAIN_POLICY_SSL, chain, &policy, &status))
        result = ResultOf(status.dwError);
    // Nobody known vouches, whether the chain ends in a stranger or before its end.
    if (result == TlsResult::brokenChain && links.TrustStatus.dwErrorStatus == CERT_TRUST_IS_PARTIAL_CHAIN)
        result = TlsResult::unknownRoot;
    if (result == TlsResult::expired && isEarly)
        result = TlsResult::notYetValid;
    m_library.freeChain(chain);
    return result;
}

// ---- Data

bool TlsSession::Encrypt(const void* bytes, size_t count, std::string& out)
{
    SecPkgContext_StreamSizes sizes = {};
    if (m_library.queryAttributes(&m_context, SECPKG_ATTR_STREAM_SIZES, &sizes) != SEC_E_OK)
        return false;
    const char* from = static_cast<const char*>(bytes);
    std::string record;
    while (count) {
        const ULONG part = ULONG(std::min<size_t>(count, sizes.cbMaximumMessage));
        record.assign(sizes.cbHeader, 0).append(from, part).append(sizes.cbTrailer, 0);
        SecBuffer buffers[] = {
            { sizes.cbHeader, SECBUFFER_STREAM_HEADER, record.data() },
            { part, SECBUFFER_DATA, record.data() + sizes.cbHeader },
            { sizes.cbTrailer, SECBUFFER_STREAM_TRAILER, record.data() + sizes.cbHeader + part },
            { 0, SECBUFFER_EMPTY, nullptr },
        };
        SecBufferDesc message = { SECBUFFER_VERSION, 4, buffers };
        if (m_library.encrypt(&m_context, 0, &message, 0) != SEC_E_OK)
            return false;
        out.append(record, 0, buffers[0].cbBuffer + buffers[1].cbBuffer + buffers[2].cbBuffer);
        from += part;
        count -= part;
    }
    return true;
}

TlsSession::Progress TlsSession::Decrypt(const char* bytes, size_t count, std::string& plain)
{
    m_unread.append(bytes, count);
    size_t done = 0;
    Progress progress = kGoesOn;
    while (done < m_unread.size()) {
        SecBuffer buffers[4] = { { ULONG(m_unread.size() - done), SECBUFFER_DATA, m_unread.data() + done } };
        SecBufferDesc message = { SECBUFFER_VERSION, 4, buffers };
        const SECURITY_STATUS status = m_library.decrypt(&m_context, &message, 0, nullptr);
        if (status == SEC_E_INCOMPLETE_MESSAGE)
            break;
        if (status != SEC_E_OK) {
            progress = status == SEC_I_CONTEXT_EXPIRED ? kClosed : kFailed;
            done = m_unread.size();
            break;
        }
        plain.append(static_cast<const char*>(buffers[1].pvBuffer), buffers[1].cbBuffer);
        done = m_unread.size() - (buffers[3].BufferType == SECBUFFER_EXTRA ? buffers[3].cbBuffer : 0);
    }
    m_unread.erase(0, done);
    return progress;
}

void TlsSession::Close(std::string& out)
{
    DWORD type = SCHANNEL_SHUTDOWN;
    SecBuffer token = { sizeof type, SECBUFFER_TOKEN, &type };
    SecBufferDesc message = { SECBUFFER_VERSION, 1, &token };
    if (m_context.dwLower && m_library.applyToken(&m_context, &message) == SEC_E_OK)
        Advance(nullptr, out);
}
