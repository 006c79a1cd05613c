#include "jit/CodeRandom.h"

#include <wincrypt.h>

CodeRandom::CodeRandom()
{
    HCRYPTPROV provider;
    m_state = ToWord(this);
    if (CryptAcquireContextA(&provider, nullptr, nullptr, PROV_RSA_FULL, CRYPT_VERIFYCONTEXT)) {
        CryptGenRandom(provider, sizeof(m_state), reinterpret_cast<BYTE*>(&m_state));
        CryptReleaseContext(provider, 0);
    }
    m_state |= 1;
}

CodeRandom& CodeRandom::get()
{
    static CodeRandom source;
    return source;
}

uint32_t CodeRandom::random(uint32_t limit)
{
    m_state = m_state * 6364136223846793005 + 1442695040888963407;
    return uint32_t((m_state >> 33) * uint64_t(limit) >> 31);
}
