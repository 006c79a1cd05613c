#pragma once

#include <cstddef>
#include <cstdint>

// Digests over the cipher library of the system.

// SHA-256 of what it is fed with.
class Sha256 {
public:
    static constexpr size_t kSize = 32;

    Sha256();
    ~Sha256();
    Sha256(const Sha256&) = delete;
    Sha256& operator=(const Sha256&) = delete;

    void Update(const void* bytes, size_t size);
    void Finish(uint8_t digest[kSize]); // and begins anew

private:
    void* m_state;
};
