#include "config/Signatures.h"

#include "host/runtime/PathServices.h"

bool IsSignatureCheckAvailable()
{
    return false;
}

bool PathServices::VerifyMessage(
    const uint8_t* blob, uint32_t length, uint8_t** content, uint32_t* contentLength, const char16_t*, bool, bool)
{
    return false;
}
