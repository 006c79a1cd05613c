#include "Ciphers.h"

#include <openssl/evp.h>

static EVP_MD_CTX* StateOf(void* state)
{
    return static_cast<EVP_MD_CTX*>(state);
}

Sha256::Sha256()
    : m_state(EVP_MD_CTX_new())
{
    EVP_DigestInit_ex(StateOf(m_state), EVP_sha256(), nullptr);
}

Sha256::~Sha256()
{
    EVP_MD_CTX_free(StateOf(m_state));
}

void Sha256::Update(const void* bytes, size_t size)
{
    EVP_DigestUpdate(StateOf(m_state), bytes, size);
}

void Sha256::Finish(uint8_t digest[kSize])
{
    EVP_DigestFinal_ex(StateOf(m_state), digest, nullptr);
    EVP_DigestInit_ex(StateOf(m_state), EVP_sha256(), nullptr);
}
