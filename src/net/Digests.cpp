#include "net/Digests.h"

void Sha256Context::Init()
{
    uint8_t dropped[Sha256::kSize];
    m_digest.Finish(dropped);
}

void Sha256Digest(const void* bytes, size_t size, uint8_t out[32])
{
    Sha256Context context;
    context.Update(bytes, size);
    context.Finish(out);
}

PlatformRandomSource::PlatformRandomSource()
    : m_library("advapi32.dll", true)
{
    m_library.Bind(m_acquire, "CryptAcquireContextA");
    m_library.Bind(m_release, "CryptReleaseContext");
    m_library.Bind(m_generate, "CryptGenRandom");
    if (m_library.IsComplete() && !m_acquire(&m_provider, nullptr, nullptr, PROV_RSA_FULL, CRYPT_VERIFYCONTEXT))
        m_provider = 0;
}

PlatformRandomSource::~PlatformRandomSource()
{
    if (m_provider)
        m_release(m_provider, 0);
}

int PlatformRandomSource::Fill(void* buffer, uint32_t size)
{
    if (!buffer)
        return kNoBuffer;
    return m_provider && m_generate(m_provider, size, static_cast<BYTE*>(buffer)) ? kOk : kFailed;
}
