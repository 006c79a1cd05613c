#include "player/signed/ProductManifest.h"
#include "player/signed/RootCertificates.h"
#include "player/signed/Signatures.h"
#include "tools/testkit/Fuzz.h"
#include "tools/testkit/Quietly.h"

#include <string>

FUZZ_TARGET(ProductManifest)
{
    const Quietly quietly;
    const std::string text(reinterpret_cast<const char*>(data), size);
    const ProductManifest manifest(text.c_str());
    manifest.Lists(u"a.exe");
    manifest.Matches(u"\\no such folder");
}

FUZZ_TARGET(SignedMessage)
{
    const Quietly quietly;
    uint8_t* content;
    uint32_t length;
    Check(!VerifySignedBlob(data, uint32_t(size), &content, &length, kAuthorityRoot, kAuthorityRootSize));
    Check(!content && length == 0);
}
