#pragma once

#include "platform/net/TestIdentity.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <openssl/pem.h>
#include <string>
#include <unistd.h>

// The certificate, and the key behind it when asked.
inline void WritePem(const TestIdentity& identity, const std::string& path, bool withKey, const char* mode = "w")
{
    FILE* file = fopen(path.c_str(), mode);
    PEM_write_X509(file, identity.certificate.get());
    if (withKey)
        PEM_write_PrivateKey(file, identity.key.get(), nullptr, nullptr, 0, nullptr, nullptr);
    fclose(file);
}

// Vouches for others, once TrustedIdentity was asked for.
inline const TestIdentity& TrustedAuthority()
{
    static const TestIdentity authority("authority");
    return authority;
}

// A certificate for "localhost" that this process trusts, instead of the system's roots.
// Ask for it before the first secure connection: the roots are read once.
inline const TestIdentity& TrustedIdentity()
{
    static const struct Trusted : TestIdentity {
        Trusted()
            : TestIdentity("localhost", nullptr, "DNS:localhost")
            , path(std::filesystem::temp_directory_path() / ("trusted" + std::to_string(getpid())))
        {
            WritePem(*this, path, false);
            WritePem(TrustedAuthority(), path, false, "a");
            setenv("SSL_CERT_FILE", path.c_str(), 1);
        }
        ~Trusted() { std::filesystem::remove(path); }
        const std::string path;
    } identity;
    return identity;
}
