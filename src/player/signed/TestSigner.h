#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Makes certificates and signs with them, as any publisher would: with the system's
// own tool, in a folder of the test.
class TestSigner {
public:
    explicit TestSigner(std::string folder)
        : m_folder(std::move(folder))
    {
    }

    // A certificate with a key of its own; without an issuer it signs itself.
    void Make(const std::string& name, const std::string& issuer = "", bool maySignOthers = true);
    void LetExpire(const std::string& name, const std::string& issuer);
    // Carries the signer's certificate and the others named.
    std::vector<uint8_t> Sign(
        const std::string& content, const std::string& signer, const std::vector<std::string>& others = {});

    std::string RootPath(const std::string& name) const; // of the certificate's file
    std::vector<uint8_t> Der(const std::string& name) const { return Read(RootPath(name)); }

private:
    void Run(const std::string& arguments) const;
    static std::vector<uint8_t> Read(const std::string& path);

    const std::string m_folder;
};
