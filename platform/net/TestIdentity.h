/*
 * Makes X.509 certificates in memory and plays the server's side of TLS with them. The constructor
 * builds and signs a certificate, either with its own key or with that of an issuer, so that
 * chains grow from the authority down. StatusBy lets an issuer sign an OCSP answer; put into
 * stapledStatus, it reaches clients through the callback that MakeSession installs. Serve runs a
 * whole connection on top of MakeSession.
 */
#pragma once

#include "platform/net/Certificates.h"

#include <csignal>
#include <functional>
#include <openssl/ocsp.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

// Certificates for tests, each with a key of its own, and a server's side of TLS.

struct TestIdentity {
    // Without an issuer it vouches for itself. Names: "DNS:localhost" or "IP:127.0.0.1";
    // none makes an authority. It holds from now + first to now + last seconds.
    explicit TestIdentity(const char* name, const TestIdentity* issuer = nullptr, const char* names = nullptr,
        long first = -1000, long last = 100000)
        : key(EVP_EC_gen("P-256"))
        , certificate(X509_new())
    {
        // Counts through all identities of the process, since OCSP tells the certificates of one
        // issuer apart by their serial numbers.
        static long serial = 0;
        X509* x509 = certificate.get();
        // Versions count from 0, so 2 means version 3, the one that has extensions.
        X509_set_version(x509, 2);
        ASN1_INTEGER_set(X509_get_serialNumber(x509), ++serial);
        // Both are offsets from now in seconds: -1000 began a while ago, and a negative last makes
        // a certificate that has already expired.
        X509_gmtime_adj(X509_getm_notBefore(x509), first);
        X509_gmtime_adj(X509_getm_notAfter(x509), last);
        X509_set_pubkey(x509, key.get());
        X509_NAME_add_entry_by_txt(
            X509_get_subject_name(x509), "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>(name), -1, -1, 0);
        X509_set_issuer_name(x509, X509_get_subject_name(issuer ? issuer->certificate.get() : x509));
        AddExtension(NID_basic_constraints, names ? "critical,CA:FALSE" : "critical,CA:TRUE");
        if (names)
            AddExtension(NID_subject_alt_name, names);
        // Comes last because the signature covers all that was set before; a later change would
        // make it invalid.
        X509_sign(x509, issuer ? issuer->key.get() : key.get(), EVP_sha256());
    }

    // What its issuer says about it, in the form that servers hand on.
    std::string StatusBy(const TestIdentity& issuer, int status) const
    {
        constexpr int kKeyIsStolen = 1;
        OCSP_BASICRESP* const basic = OCSP_BASICRESP_new();
        OCSP_CERTID* const id = OCSP_cert_to_id(nullptr, certificate.get(), issuer.certificate.get());
        ASN1_TIME* const now = X509_gmtime_adj(nullptr, 0);
        // OpenSSL uses the reason and the first time for a revoked certificate only. The second
        // time is when the statement begins to hold; the null after it leaves out when the next
        // one is due.
        OCSP_basic_add1_status(basic, id, status, kKeyIsStolen, now, now, nullptr);
        OCSP_basic_sign(basic, issuer.certificate.get(), issuer.key.get(), EVP_sha256(), nullptr, 0);
        // Packs an encoded copy of the basic answer, which therefore still has to be freed below.
        OCSP_RESPONSE* const response = OCSP_response_create(OCSP_RESPONSE_STATUS_SUCCESSFUL, basic);
        unsigned char* bytes = nullptr;
        // Given a null pointer, OpenSSL allocates the buffer itself, hence the OPENSSL_free after
        // the copy.
        const int size = i2d_OCSP_RESPONSE(response, &bytes);
        const std::string der(reinterpret_cast<char*>(bytes), size_t(size));
        OPENSSL_free(bytes);
        OCSP_RESPONSE_free(response);
        ASN1_TIME_free(now);
        OCSP_CERTID_free(id);
        OCSP_BASICRESP_free(basic);
        return der;
    }

    std::string Der() const
    {
        unsigned char* bytes = nullptr;
        const int size = i2d_X509(certificate.get(), &bytes);
        const std::string der(reinterpret_cast<char*>(bytes), size_t(size));
        OPENSSL_free(bytes);
        return der;
    }

    // Shakes hands over a connected socket and, when the client agrees, serves it.
    void Serve(int socket, const std::function<void(SSL*)>& serve, const TestIdentity* issuer = nullptr) const
    {
        signal(SIGPIPE, SIG_IGN); // the session writes as to a file
        const auto session = MakeSession(issuer);
        SSL_set_fd(session.get(), socket);
        // After a failed handshake, as when the client rejects the certificate, serve is not
        // called. The socket stays open in either case; closing it is left to the caller.
        if (SSL_accept(session.get()) != 1)
            return;
        serve(session.get());
        SSL_shutdown(session.get());
    }

    using Session = std::unique_ptr<SSL, OpenSslFree<SSL_free>>;
    Session MakeSession(const TestIdentity* issuer = nullptr) const
    {
        const std::unique_ptr<SSL_CTX, OpenSslFree<SSL_CTX_free>> context(SSL_CTX_new(TLS_server_method()));
        SSL_CTX_use_certificate(context.get(), certificate.get());
        SSL_CTX_use_PrivateKey(context.get(), key.get());
        if (issuer)
            SSL_CTX_add1_chain_cert(context.get(), issuer->certificate.get());
        SSL_CTX_set_tlsext_status_cb(context.get(), SendStatus);
        // Just the address is stored and the text is read during the handshake. So the status may
        // be set after MakeSession, but this identity must outlive the handshake.
        SSL_CTX_set_tlsext_status_arg(context.get(), const_cast<std::string*>(&stapledStatus));
        // The session holds a reference to the context, which therefore survives the pointer
        // above.
        return Session(SSL_new(context.get()));
    }

    std::unique_ptr<EVP_PKEY, OpenSslFree<EVP_PKEY_free>> key;
    X509Pointer certificate;
    std::string stapledStatus; // goes out with the certificate, unless it is empty

private:
    static int SendStatus(SSL* session, void* status)
    {
        const std::string& der = *static_cast<std::string*>(status);
        if (der.empty())
            return SSL_TLSEXT_ERR_NOACK;
        // The session takes over the buffer and frees it with OPENSSL_free, so it needs a copy
        // from OpenSSL's own allocator.
        SSL_set_tlsext_status_ocsp_resp(session, OPENSSL_memdup(der.data(), der.size()), int(der.size()));
        return SSL_TLSEXT_ERR_OK;
    }
    void AddExtension(int id, const char* value)
    {
        X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, nullptr, id, value);
        // Adds a copy at the end (-1), so the original is freed here.
        X509_add_ext(certificate.get(), extension, -1);
        X509_EXTENSION_free(extension);
    }
};
