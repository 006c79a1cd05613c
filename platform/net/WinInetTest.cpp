#include "wininet.h"

#include "platform/net/Certificates.h"
#include "platform/net/TestServer.h"
#include "winbase.h"

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <thread>
#include <unistd.h>

namespace {

struct Client {
    Client(uint16_t port, const char* method = "GET", DWORD flags = 0, const char* host = "127.0.0.1")
        : session(InternetOpenA("agent", INTERNET_OPEN_TYPE_DIRECT, nullptr, nullptr, 0))
        , server(InternetConnectA(session, host, port, nullptr, nullptr, INTERNET_SERVICE_HTTP, 0, 0))
        , request(HttpOpenRequestA(server, method, "/a?b", "HTTP/1.1", nullptr, nullptr, flags, 0))
    {
    }
    ~Client()
    {
        for (HINTERNET handle : { request, server, session })
            InternetCloseHandle(handle);
    }
    // The body, with "!" behind one that broke off.
    std::string ReadAll() const
    {
        std::string all;
        char buffer[7];
        DWORD count = 0;
        while (InternetReadFile(request, buffer, sizeof buffer, &count)) {
            if (count == 0)
                return all;
            all.append(buffer, count);
        }
        return all + "!";
    }

    HINTERNET session;
    HINTERNET server;
    HINTERNET request;
};

TEST(WinInet, AnswersEndWhereTheySay)
{
    const struct {
        std::string answer;
        std::string body; // "-": no answer at all
    } cases[] = {
        { "HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\n0123456789more", "0123456789" },
        { "HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\n01234", "01234!" },
        { "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.0 404 No\r\n\r\nuntil the close", "until the close" },
        { "HTTP/1.1 200 OK\r\nContent-Length: 1\r\nTransfer-Encoding: "
          "chunked\r\n\r\n3\r\nabc\r\nA;x=y\r\n0123456789\r\n"
          "0\r\nX: y\r\n\r\n",
            "abc0123456789" },
        { "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n", "abc!" },
        { "HTTP/1.1 200 OK\r\nContent-Length: 1\r\nContent-Length: 2\r\n\r\nab", "-" },
        { "HTTP/1.1 204 None\r\n\r\nab", "" },
        { "HTTP/1.1 200 OK\r\nX: " + std::string(70000, 'x') + "\r\n\r\n", "-" },
        { "SSH-2.0\r\n", "-" },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.answer.substr(0, 100));
        TestServer server([&c](int socket) {
            TestServer::ReadUntil(socket, "\r\n\r\n");
            TestServer::Send(socket, c.answer);
        });
        Client client(server.port);
        const bool answered = HttpSendRequestA(client.request, nullptr, 0, nullptr, 0);
        EXPECT_EQ(answered ? client.ReadAll() : "-", c.body);
    }
}

TEST(WinInet, SendsHeadersAndBody)
{
    std::string seen;
    {
        TestServer server([&seen](int socket) {
            seen = TestServer::ReadUntil(socket, "body!");
            const std::string answer = "HTTP/1.1 302 Found\r\nLocation: http://else/\r\nX-A: b\r\n\r\n";
            TestServer::Send(socket, answer);
        });
        Client client(server.port, "POST");
        EXPECT_FALSE(HttpAddRequestHeadersA(client.request, "X: a\nHost: b", DWORD(-1), 0));
        EXPECT_TRUE(HttpAddRequestHeadersA(client.request, "X: a\r\n", DWORD(-1), 0));
        INTERNET_BUFFERSA buffers = {};
        buffers.dwStructSize = sizeof buffers;
        buffers.dwBufferTotal = 5;
        ASSERT_TRUE(HttpSendRequestExA(client.request, &buffers, nullptr, 0, 0));
        DWORD count = 0;
        EXPECT_TRUE(InternetWriteFile(client.request, "bo", 2, &count));
        EXPECT_TRUE(InternetWriteFile(client.request, "dy!", 3, &count));
        ASSERT_TRUE(HttpEndRequestA(client.request, nullptr, 0, 0));

        DWORD status = 0;
        DWORD length = sizeof status;
        EXPECT_TRUE(
            HttpQueryInfoA(client.request, HTTP_QUERY_STATUS_CODE | HTTP_QUERY_FLAG_NUMBER, &status, &length, nullptr));
        EXPECT_EQ(status, 302u); // never followed here
        char text[20] = "x-a";
        length = sizeof text;
        EXPECT_TRUE(HttpQueryInfoA(client.request, HTTP_QUERY_CUSTOM, text, &length, nullptr));
        EXPECT_STREQ(text, "b");
    }
    EXPECT_EQ(seen.substr(0, 16), "POST /a?b HTTP/1");
    EXPECT_NE(seen.find("\r\nContent-Length: 5\r\nX: a\r\n"), std::string::npos) << seen;
}

TEST(WinInet, ClosingTheHandleEndsAWaitingCall)
{
    std::atomic<bool> asked = false;
    TestServer server([&asked](int socket) {
        TestServer::ReadUntil(socket, "\r\n\r\n");
        asked = true;
        TestServer::ReadUntil(socket, "never");
    });
    Client client(server.port);
    std::thread closer([&] {
        while (!asked)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        InternetCloseHandle(client.request);
    });
    EXPECT_FALSE(HttpSendRequestA(client.request, nullptr, 0, nullptr, 0));
    EXPECT_EQ(GetLastError(), ERROR_INTERNET_OPERATION_CANCELLED);
    closer.join();
}

// A certificate for "localhost" that vouches for itself.
struct TestIdentity {
    TestIdentity()
        : key(EVP_RSA_gen(2048))
        , certificate(X509_new())
    {
        X509* x509 = certificate.get();
        X509_set_version(x509, 2);
        ASN1_INTEGER_set(X509_get_serialNumber(x509), 1);
        X509_gmtime_adj(X509_getm_notBefore(x509), -1000);
        X509_gmtime_adj(X509_getm_notAfter(x509), 100000);
        X509_set_pubkey(x509, key.get());
        X509_NAME* name = X509_get_subject_name(x509);
        X509_NAME_add_entry_by_txt(
            name, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("localhost"), -1, -1, 0);
        X509_set_issuer_name(x509, name);
        X509_EXTENSION* names = X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, "DNS:localhost");
        X509_add_ext(x509, names, -1);
        X509_EXTENSION_free(names);
        X509_sign(x509, key.get(), EVP_sha256());
    }
    std::unique_ptr<EVP_PKEY, OpenSslFree<EVP_PKEY_free>> key;
    X509Pointer certificate;
};

TEST(WinInet, OnlyAGoodCertificateHearsTheRequest)
{
    const TestIdentity known, unknown;
    const std::string file = std::filesystem::temp_directory_path() / ("roots" + std::to_string(getpid()));
    FILE* roots = fopen(file.c_str(), "w");
    ASSERT_TRUE(roots);
    PEM_write_X509(roots, known.certificate.get());
    fclose(roots);
    setenv("SSL_CERT_FILE", file.c_str(), 1); // read at the first secure request

    const struct {
        const TestIdentity& identity;
        const char* host;
        bool good;
    } cases[] = { { known, "localhost", true }, { known, "127.0.0.1", false }, { unknown, "localhost", false } };
    for (const auto& c : cases) {
        std::string seen;
        {
            TestServer server([&](int socket) {
                std::unique_ptr<SSL_CTX, OpenSslFree<SSL_CTX_free>> context(SSL_CTX_new(TLS_server_method()));
                SSL_CTX_use_certificate(context.get(), c.identity.certificate.get());
                SSL_CTX_use_PrivateKey(context.get(), c.identity.key.get());
                std::unique_ptr<SSL, OpenSslFree<SSL_free>> session(SSL_new(context.get()));
                SSL_set_fd(session.get(), socket);
                char buffer[1000];
                const int count = SSL_accept(session.get()) == 1 ? SSL_read(session.get(), buffer, sizeof buffer) : 0;
                if (count <= 0)
                    return;
                seen.assign(buffer, size_t(count));
                const std::string answer = "HTTP/1.1 200 OK\r\n\r\nsecret";
                SSL_write(session.get(), answer.data(), int(answer.size()));
                SSL_shutdown(session.get());
            });
            Client client(server.port, "GET", INTERNET_FLAG_SECURE, c.host);
            EXPECT_EQ(bool(HttpSendRequestA(client.request, nullptr, 0, nullptr, 0)), c.good) << c.host;
            if (c.good)
                EXPECT_EQ(client.ReadAll(), "secret");
            else
                EXPECT_EQ(GetLastError(), ERROR_INTERNET_SECURITY_CHANNEL_ERROR);
        }
        EXPECT_EQ(seen.empty(), !c.good);
    }
    std::filesystem::remove(file);
}

} // namespace
