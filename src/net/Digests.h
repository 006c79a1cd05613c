#pragma once

#include "runtime/DynamicLibrary.h"

#include <Ciphers.h>
#include <cstddef>
#include <cstdint>
#include <wincrypt.h>

// SHA-256 of what it is fed with, several files if need be.
class Sha256Context {
public:
    void Init(); // not needed at first, nor after Finish
    void Update(const void* bytes, size_t size) { m_digest.Update(bytes, size); }
    void Finish(uint8_t out[32]) { m_digest.Finish(out); }

private:
    Sha256 m_digest;
};

void Sha256Digest(const void* bytes, size_t size, uint8_t out[32]);

// Numbers that nobody can guess. A failure is handed on: there is no weaker source.
class PlatformRandomSource {
public:
    enum Result : int { kOk = 0, kNoBuffer = 1, kFailed = 2 };

    PlatformRandomSource();
    ~PlatformRandomSource();
    PlatformRandomSource(const PlatformRandomSource&) = delete;
    PlatformRandomSource& operator=(const PlatformRandomSource&) = delete;

    int Fill(void* buffer, uint32_t size);

private:
    DynamicLibrary m_library;
    decltype(&CryptAcquireContextA) m_acquire;
    decltype(&CryptReleaseContext) m_release;
    decltype(&CryptGenRandom) m_generate;
    HCRYPTPROV m_provider = 0;
};
