#pragma once

#include <cstdint>

class ByteBuffer;
class CorePlayer;
class Sha256;
class ZyrelFileString;

// Signed messages: a content with a signature, the signer's certificate and those that
// lead from it up to a root. Every step of that way must hold. The content handed out
// is the caller's to FixedFree; after a failure there is none.

bool VerifySignedBlob(const uint8_t* blob, uint32_t length, uint8_t** content, uint32_t* contentLength,
    const uint8_t* root, uint32_t rootLength);
// Against the program's own root, or the certificate file named.
bool VerifySignedComponent(const uint8_t* blob, uint32_t length, uint8_t** content, uint32_t* contentLength,
    CorePlayer* player, const ZyrelFileString& rootPath);

bool IsSignatureCheckAvailable(); // the system has what it takes
bool BuiltinRootCertificate(ByteBuffer& out);

// With a 0 behind the text, whose length is answered.
int Base64Encode(char* out, const uint8_t* bytes, uint32_t count);
// Feeds a whole file. One that can't be opened adds nothing.
void HashFileInto(Sha256& hash, const char16_t* path);
