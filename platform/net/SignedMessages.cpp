/*
 * Offers the Windows calls for signed messages on top of OpenSSL's CMS. Both entry points first
 * parse the bytes with ReadMessage, which lets nothing but signed data through. One then checks
 * the signatures and hands out the content and one signer's certificate, the other collects the
 * certificates that the message carries. The parsed message lives as long as the call, so whatever
 * goes out is a copy or has a reference of its own.
 */
#include "platform/net/Certificates.h"
#include "winbase.h"

#include <cstring>
#include <openssl/bio.h>
#include <openssl/cms.h>

using MessagePointer = std::unique_ptr<CMS_ContentInfo, OpenSslFree<CMS_ContentInfo_free>>;
using BioPointer = std::unique_ptr<BIO, OpenSslFree<BIO_free_all>>;

static BOOL FailWith(DWORD error)
{
    SetLastError(error);
    return FALSE;
}

static MessagePointer ReadMessage(const BYTE* message, DWORD size)
{
    // OpenSSL moves the pointer that it parses with, so it gets a copy.
    const unsigned char* position = message;
    MessagePointer read(d2i_CMS_ContentInfo(nullptr, &position, long(size)));
    const bool isSigned = read && OBJ_obj2nid(CMS_get0_type(read.get())) == NID_pkcs7_signed;
    return isSigned ? std::move(read) : nullptr;
}

// With a reference of its own; null when there is no such signer.
static X509Pointer SignerOf(CMS_ContentInfo* message, DWORD index)
{
    STACK_OF(CMS_SignerInfo)* signers = CMS_get0_SignerInfos(message);
    X509* certificate = nullptr;
    if (signers && index < DWORD(sk_CMS_SignerInfo_num(signers)))
        CMS_SignerInfo_get0_algs(sk_CMS_SignerInfo_value(signers, int(index)), nullptr, &certificate, nullptr, nullptr);
    // The pointer is only lent by the message, which is freed when the calling function returns.
    if (certificate)
        X509_up_ref(certificate);
    return X509Pointer(certificate);
}

BOOL WINAPI CryptVerifyMessageSignature(PCRYPT_VERIFY_MESSAGE_PARA parameters, DWORD signer, const BYTE* message,
    DWORD messageSize, BYTE* content, DWORD* contentSize, PCCERT_CONTEXT* certificate)
{
    // Cleared before the first check, so that a failure leaves no stale pointer with the caller.
    if (certificate)
        *certificate = nullptr;
    const MessagePointer read = ReadMessage(message, messageSize);
    if (!parameters || !read)
        return FailWith(ERROR_INVALID_PARAMETER);
    const BioPointer out(BIO_new(BIO_s_mem()));
    // The certificates lie in the message; whether they are trusted is not decided here.
    if (CMS_verify(read.get(), nullptr, nullptr, nullptr, out.get(), CMS_BINARY | CMS_NO_SIGNER_CERT_VERIFY) != 1)
        return FailWith(ERROR_ACCESS_DENIED);
    // Has to follow CMS_verify, which ties the signers to their certificates; in a message just
    // parsed they have none yet.
    X509Pointer signerCertificate = SignerOf(read.get(), signer);
    if (!signerCertificate)
        return FailWith(ERROR_NO_MORE_ITEMS);
    char* bytes = nullptr;
    const DWORD size = DWORD(BIO_get_mem_data(out.get(), &bytes));
    // The same variable brings the room and takes the size, so it is read first. With room for 10
    // bytes and a content of 25 the caller gets 25 and ERROR_MORE_DATA, and can come again.
    const DWORD room = contentSize ? *contentSize : 0;
    if (contentSize)
        *contentSize = size;
    if (content) {
        if (room < size)
            return FailWith(ERROR_MORE_DATA);
        if (size > 0)
            memcpy(content, bytes, size);
    }
    if (certificate)
        *certificate = new Certificate(std::move(signerCertificate));
    return TRUE;
}

HCERTSTORE WINAPI CryptGetMessageCertificates(DWORD, ULONG_PTR, DWORD, const BYTE* message, DWORD size)
{
    const MessagePointer read = ReadMessage(message, size);
    if (!read)
        return nullptr;
    auto* store = new CertificateStore;
    // This stack and a reference to each certificate are ours. The loop hands the references to
    // the store, so that just the empty stack is left to free. A message without certificates
    // gives an empty store, not null.
    STACK_OF(X509)* certificates = CMS_get1_certs(read.get());
    while (certificates && sk_X509_num(certificates) > 0)
        store->certificates.emplace_back(sk_X509_shift(certificates));
    sk_X509_free(certificates);
    return store;
}
