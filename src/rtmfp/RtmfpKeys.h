#pragma once

#include "rtmfp/RtmfpCipher.h"

#include <string>
#include <string_view>

// How two ends come to the keys of their session. Each says a few things about itself in
// its component; an end that lacks the private key of its certificate comes to other keys,
// so none of its packets can be read.

// What an end wants of the packets' guards. Bits of both flags:
enum RtmfpWish : uint8_t {
    kWishAsk = 1,    // the other end is to use it
    kWishObey = 2,   // uses it when asked
    kWishAlways = 4, // uses it anyway
};

struct RtmfpWishes {
    uint8_t mac = kWishAsk | kWishObey;
    uint8_t numbers = kWishAsk | kWishObey;
};

// An end's key pair, and the certificate that shows the public half.
class RtmfpIdentity {
public:
    // One that keeps none in its certificate makes a new one for each session, as some servers do.
    explicit RtmfpIdentity(bool isLasting = true);

    bool isLasting;
    KeyAgreement keys;
    std::string certificate;
    std::string peerId; // the certificate's digest; empty: no keys could be made
};

std::string DigestOf(std::string_view bytes);
std::string HexOf(std::string_view bytes);
bool ReadPeerId(std::string_view text, std::string& peerId); // 64 hexadecimal digits

std::string MakeKeyingComponent(
    const RtmfpIdentity& identity, const KeyAgreement& keys, const RtmfpWishes& wishes, std::string_view random);

struct RtmfpSessionKeys {
    RtmfpGuard out, in;
    std::string nearNonce, farNonce; // hexadecimal text
    bool isProven = false;           // the far end has the private key of its certificate

    bool IsGuarded() const { return out.macLength && in.macLength && out.hasNumbers && in.hasNumbers; }
};

// False for damaged components, and for public values that give everybody the secret.
bool MakeSessionKeys(const KeyAgreement& keys, std::string_view nearComponent, std::string_view farComponent,
    std::string_view farCertificate, bool isInitiator, RtmfpSessionKeys& made);
