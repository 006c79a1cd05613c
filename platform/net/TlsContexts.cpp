// TLS sessions over buffers.

#include "platform/net/Certificates.h"
#include "security.h"

#include <algorithm>
#include <arpa/inet.h>
#include <openssl/err.h>
#include <openssl/ssl.h>

namespace {

constexpr size_t kRecordHeader = 5;
constexpr size_t kLargestRecord = 16384 + 2048;
constexpr size_t kLargestMessage = 16384;
// Room for all that a cipher adds, and for an answer that is due to the peer first.
constexpr size_t kTrailer = 1024;

struct TlsContext {
    std::unique_ptr<SSL, OpenSslFree<SSL_free>> session;
    BIO* in = nullptr; // both belong to the session
    BIO* out = nullptr;
    bool isClosing = false;
};

TlsContext* ContextOf(CtxtHandle* handle)
{
    return handle ? reinterpret_cast<TlsContext*>(handle->dwLower) : nullptr;
}

SSL_CTX* SharedContext()
{
    static SSL_CTX* const shared = [] {
        SSL_CTX* made = SSL_CTX_new(TLS_client_method());
        if (made)
            SSL_CTX_set_min_proto_version(made, TLS1_2_VERSION);
        return made;
    }();
    return shared;
}

TlsContext* MakeContext(const char* host)
{
    auto context = std::make_unique<TlsContext>();
    context->session.reset(SharedContext() ? SSL_new(SharedContext()) : nullptr);
    SSL* session = context->session.get();
    if (!session)
        return nullptr;
    context->in = BIO_new(BIO_s_mem());
    context->out = BIO_new(BIO_s_mem());
    SSL_set_bio(session, context->in, context->out);
    SSL_set_connect_state(session);
    SSL_set_tlsext_status_type(session, TLSEXT_STATUSTYPE_ocsp);
    in6_addr address;
    const bool isAddress = inet_pton(AF_INET, host, &address) == 1 || inet_pton(AF_INET6, host, &address) == 1;
    if (!isAddress && SSL_set_tlsext_host_name(session, host) != 1)
        return nullptr;
    return context.release();
}

// The length of the record that the bytes begin with; 0 when they don't hold it whole.
size_t WholeRecord(const uint8_t* bytes, size_t size)
{
    if (size < kRecordHeader)
        return 0;
    const size_t length = kRecordHeader + size_t(bytes[3] << 8 | bytes[4]);
    return length <= size ? length : 0;
}

bool HasBadLength(const uint8_t* bytes, size_t size)
{
    return size >= kRecordHeader && size_t(bytes[3] << 8 | bytes[4]) > kLargestRecord;
}

SecBuffer* FindBuffer(SecBufferDesc* buffers, ULONG type)
{
    for (ULONG i = 0; buffers && i < buffers->cBuffers; i++) {
        if (buffers->pBuffers[i].BufferType == type)
            return &buffers->pBuffers[i];
    }
    return nullptr;
}

// Hands out what the session has to say.
void TakeOutput(TlsContext& context, SecBufferDesc* output)
{
    SecBuffer* const token = FindBuffer(output, SECBUFFER_TOKEN);
    if (!token)
        return;
    const size_t size = BIO_ctrl_pending(context.out);
    token->pvBuffer = size ? OPENSSL_malloc(size) : nullptr;
    token->cbBuffer = token->pvBuffer ? ULONG(BIO_read(context.out, token->pvBuffer, int(size))) : 0;
}

enum class Progress { done, wantsMore, failed };

Progress Shake(TlsContext& context)
{
    ERR_clear_error();
    const int result = SSL_do_handshake(context.session.get());
    if (result == 1)
        return Progress::done;
    return SSL_get_error(context.session.get(), result) == SSL_ERROR_WANT_READ ? Progress::wantsMore : Progress::failed;
}

// Record by record, since what follows the handshake is for DecryptMessage.
SECURITY_STATUS Continue(TlsContext& context, SecBufferDesc* input)
{
    SecBuffer* const token = FindBuffer(input, SECBUFFER_TOKEN);
    SecBuffer* const rest = FindBuffer(input, SECBUFFER_EMPTY);
    if (!token)
        return SEC_E_INVALID_TOKEN;
    const uint8_t* bytes = static_cast<const uint8_t*>(token->pvBuffer);
    size_t left = token->cbBuffer;
    Progress progress = Progress::wantsMore;
    while (const size_t length = progress == Progress::wantsMore ? WholeRecord(bytes, left) : 0) {
        BIO_write(context.in, bytes, int(length));
        bytes += length;
        left -= length;
        progress = Shake(context);
    }
    if (progress == Progress::failed || HasBadLength(bytes, left))
        return SEC_E_INVALID_TOKEN;
    if (left == token->cbBuffer)
        return SEC_E_INCOMPLETE_MESSAGE;
    if (left && rest)
        *rest = { ULONG(left), SECBUFFER_EXTRA, const_cast<uint8_t*>(bytes) };
    return progress == Progress::done ? SEC_E_OK : SEC_I_CONTINUE_NEEDED;
}

PCCERT_CONTEXT RemoteCertificate(SSL* session)
{
    X509Pointer x509(SSL_get1_peer_certificate(session));
    if (!x509)
        return nullptr;
    Certificate* const certificate = new Certificate(std::move(x509));
    const STACK_OF(X509)* sent = SSL_get_peer_cert_chain(session);
    for (int i = 0; i < sk_X509_num(sent); i++) {
        X509* const each = sk_X509_value(sent, i);
        X509_up_ref(each);
        certificate->sentWith.certificates.emplace_back(each);
    }
    certificate->hCertStore = &certificate->sentWith;
    certificate->stapledStatus = StapledStatus(session);
    return certificate;
}

} // namespace

SECURITY_STATUS WINAPI AcquireCredentialsHandleA(
    LPSTR, LPSTR, ULONG, void*, void*, void*, void*, CredHandle* credential, void*)
{
    *credential = { 1, 0 };
    return SEC_E_OK;
}

SECURITY_STATUS WINAPI FreeCredentialsHandle(CredHandle* credential)
{
    *credential = {};
    return SEC_E_OK;
}

SECURITY_STATUS WINAPI InitializeSecurityContextA(CredHandle*, CtxtHandle* handle, LPSTR target, ULONG, ULONG, ULONG,
    SecBufferDesc* input, ULONG, CtxtHandle* newHandle, SecBufferDesc* output, ULONG* attributes, void*)
{
    TlsContext* context = ContextOf(handle);
    const bool isNew = !context;
    if (isNew && !(context = MakeContext(target ? target : "")))
        return SEC_E_INTERNAL_ERROR;
    if (newHandle)
        *newHandle = { reinterpret_cast<ULONG_PTR>(context), 0 };
    if (attributes)
        *attributes = 0;
    SECURITY_STATUS status = SEC_E_OK;
    if (isNew)
        status = Shake(*context) == Progress::wantsMore ? SEC_I_CONTINUE_NEEDED : SEC_E_INTERNAL_ERROR;
    else if (!context->isClosing)
        status = Continue(*context, input);
    TakeOutput(*context, output);
    return status;
}

SECURITY_STATUS WINAPI DeleteSecurityContext(CtxtHandle* handle)
{
    delete ContextOf(handle);
    *handle = {};
    return SEC_E_OK;
}

SECURITY_STATUS WINAPI FreeContextBuffer(void* buffer)
{
    OPENSSL_free(buffer);
    return SEC_E_OK;
}

SECURITY_STATUS WINAPI QueryContextAttributesA(CtxtHandle* handle, ULONG attribute, void* value)
{
    const TlsContext* context = ContextOf(handle);
    if (!context)
        return SEC_E_INVALID_HANDLE;
    if (attribute == SECPKG_ATTR_STREAM_SIZES) {
        *static_cast<SecPkgContext_StreamSizes*>(value) = { kRecordHeader, kTrailer, kLargestMessage, 4, 1 };
        return SEC_E_OK;
    }
    if (attribute == SECPKG_ATTR_REMOTE_CERT_CONTEXT) {
        PCCERT_CONTEXT certificate = RemoteCertificate(context->session.get());
        *static_cast<PCCERT_CONTEXT*>(value) = certificate;
        return certificate ? SEC_E_OK : SEC_E_INTERNAL_ERROR;
    }
    return SEC_E_INTERNAL_ERROR;
}

SECURITY_STATUS WINAPI EncryptMessage(CtxtHandle* handle, ULONG, SecBufferDesc* message, ULONG)
{
    TlsContext* const context = ContextOf(handle);
    SecBuffer* const header = FindBuffer(message, SECBUFFER_STREAM_HEADER);
    SecBuffer* const data = FindBuffer(message, SECBUFFER_DATA);
    SecBuffer* const trailer = FindBuffer(message, SECBUFFER_STREAM_TRAILER);
    const bool isWhole = context && header && data && trailer && header->cbBuffer == kRecordHeader
        && data->pvBuffer == static_cast<uint8_t*>(header->pvBuffer) + kRecordHeader;
    if (!isWhole)
        return SEC_E_INVALID_TOKEN;
    ERR_clear_error();
    const int size = int(std::min<size_t>(data->cbBuffer, kLargestMessage));
    if (size != int(data->cbBuffer) || (size && SSL_write(context->session.get(), data->pvBuffer, size) != size))
        return SEC_E_ENCRYPT_FAILURE;
    const size_t total = BIO_ctrl_pending(context->out);
    const size_t start = kRecordHeader + size_t(size);
    if (total < start || total - start > trailer->cbBuffer)
        return SEC_E_ENCRYPT_FAILURE;
    BIO_read(context->out, header->pvBuffer, int(total));
    trailer->cbBuffer = ULONG(total - start);
    return SEC_E_OK;
}

SECURITY_STATUS WINAPI DecryptMessage(CtxtHandle* handle, SecBufferDesc* message, ULONG, ULONG*)
{
    TlsContext* const context = ContextOf(handle);
    SecBuffer* const data = FindBuffer(message, SECBUFFER_DATA);
    if (!context || !data || message->cBuffers < 4)
        return SEC_E_INVALID_TOKEN;
    uint8_t* const bytes = static_cast<uint8_t*>(data->pvBuffer);
    const size_t size = data->cbBuffer;
    if (HasBadLength(bytes, size))
        return SEC_E_MESSAGE_ALTERED;
    const size_t length = WholeRecord(bytes, size);
    if (!length)
        return SEC_E_INCOMPLETE_MESSAGE;
    BIO_write(context->in, bytes, int(length));
    ERR_clear_error();
    // The plain text of a record is shorter than the record.
    const int count = SSL_read(context->session.get(), bytes + kRecordHeader, int(length - kRecordHeader));
    const int reason = count > 0 ? SSL_ERROR_NONE : SSL_get_error(context->session.get(), count);
    if (reason == SSL_ERROR_ZERO_RETURN)
        return SEC_I_CONTEXT_EXPIRED;
    if (reason != SSL_ERROR_NONE && reason != SSL_ERROR_WANT_READ)
        return SEC_E_MESSAGE_ALTERED;
    SecBuffer* const buffers = message->pBuffers;
    buffers[0] = { kRecordHeader, SECBUFFER_STREAM_HEADER, bytes };
    buffers[1] = { ULONG(std::max(count, 0)), SECBUFFER_DATA, bytes + kRecordHeader };
    buffers[2] = { 0, SECBUFFER_EMPTY, nullptr };
    buffers[3] = { ULONG(size - length), size > length ? SECBUFFER_EXTRA : SECBUFFER_EMPTY, bytes + length };
    return SEC_E_OK;
}

SECURITY_STATUS WINAPI ApplyControlToken(CtxtHandle* handle, SecBufferDesc*)
{
    TlsContext* const context = ContextOf(handle);
    if (!context)
        return SEC_E_INVALID_HANDLE;
    context->isClosing = true;
    ERR_clear_error();
    SSL_shutdown(context->session.get());
    return SEC_E_OK;
}
