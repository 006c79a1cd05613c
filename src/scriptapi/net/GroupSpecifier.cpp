#include "scriptapi/net/GroupSpecifier.h"

#include "net/Digests.h"
#include "rtmfp/RtmfpKeys.h"
#include "vm/String.h"
#include "vm/lib/ByteArray.h"

String* GroupspecClass::calcSHA256Digest(ByteArrayObject* data)
{
    toplevel()->checkNullArgument(data, "data");
    const std::string digest = HexOf(DigestOf({ reinterpret_cast<const char*>(data->data()), data->get_length() }));
    return core()->newStringLatin1(digest.data(), int(digest.size()));
}

String* GroupspecClass::GetCryptoRandomString(uint32_t length)
{
    constexpr uint32_t kMost = 32;
    char bytes[kMost];
    if (length > kMost || (length && PlatformRandomSource().Fill(bytes, length) != PlatformRandomSource::kOk))
        return nullptr;
    const std::string digits = HexOf({ bytes, length });
    return core()->newStringLatin1(digits.data(), int(digits.size()));
}
