#pragma once

#include "wincrypt.h"

#include <atomic>
#include <deque>
#include <memory>
#include <openssl/x509.h>
#include <string>
#include <vector>

template <auto Free> struct OpenSslFree {
    template <class T> void operator()(T* object) const { Free(object); }
};
using X509Pointer = std::unique_ptr<X509, OpenSslFree<X509_free>>;

// What an HCERTSTORE leads to.
struct CertificateStore {
    std::vector<X509Pointer> certificates;
};

// A certificate with everything that its context shows.
class Certificate : public CERT_CONTEXT {
public:
    explicit Certificate(X509Pointer x509);

    static Certificate* Of(PCCERT_CONTEXT context)
    {
        return static_cast<Certificate*>(const_cast<CERT_CONTEXT*>(context));
    }
    X509* X509Of() const { return m_x509.get(); }
    void AddRef() { m_references++; }
    void Release()
    {
        if (--m_references == 0)
            delete this;
    }

    // Of a server's: what it sent with it.
    CertificateStore sentWith;
    std::string stapledStatus; // an OCSP answer

private:
    ~Certificate() = default;

    CRYPT_DATA_BLOB Keep(std::string bytes);
    CRYPT_BIT_BLOB KeepBits(const ASN1_BIT_STRING* bits);
    LPSTR KeepObjectId(const ASN1_OBJECT* object);
    CRYPT_ALGORITHM_IDENTIFIER KeepAlgorithm(const X509_ALGOR* algorithm);
    void FillInfo();
    void FillExtensions();

    const X509Pointer m_x509;
    CERT_INFO m_info = {};
    std::vector<CERT_EXTENSION> m_extensions;
    std::deque<std::string> m_kept; // what the blobs lead to
    std::atomic<int> m_references { 1 };
};

std::string StapledStatus(SSL* session); // what the server sent with its certificate; empty: nothing
bool SaysRevoked(const std::string& stapledStatus, X509* certificate, X509* issuer);
