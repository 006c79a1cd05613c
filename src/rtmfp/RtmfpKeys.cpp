/*
 * Turns what two ends say about themselves into the keys of their session. RtmfpIdentity makes a
 * key pair and its certificate, MakeKeyingComponent writes what an end tells the other, and
 * MakeSessionKeys combines both components with the shared secret into one guard for each
 * direction. Both ends run the same computation with near and far swapped, so each step has to
 * give the same bytes on either side. Missing or unusable options are read as empty or zero.
 */
#include "rtmfp/RtmfpKeys.h"

#include "rtmfp/RtmfpWire.h"

#include <algorithm>

static constexpr uint64_t kGroup = 14;
static constexpr size_t kUsedMacLength = 16;
static constexpr size_t kMinMacLength = 10;

enum KeyOption : uint64_t {
    kNewKey = 13,
    kRandom = 14,
    kNewKeyGroup = 21,
    kMac = 26,
    kLastingKey = 29,
    kNumbers = 30,
};

static std::string HmacOf(const std::string& key, const std::string& text)
{
    uint8_t digest[Sha256::kSize];
    HmacSha256(key, text, digest);
    return std::string(reinterpret_cast<const char*>(digest), sizeof digest);
}

std::string DigestOf(std::string_view bytes)
{
    uint8_t digest[Sha256::kSize];
    Sha256 sha;
    sha.Update(bytes.data(), bytes.size());
    sha.Finish(digest);
    return std::string(reinterpret_cast<const char*>(digest), sizeof digest);
}

std::string HexOf(std::string_view bytes)
{
    std::string text;
    for (const char byte : bytes) {
        // The cast matters where char is signed: a byte such as 0xAF would shift to a negative
        // index. With it the digits are "a" and "f".
        text += "0123456789abcdef"[uint8_t(byte) >> 4];
        text += "0123456789abcdef"[byte & 15];
    }
    return text;
}

bool ReadPeerId(std::string_view text, std::string& peerId)
{
    const auto digit = [](char letter) {
        if (letter >= '0' && letter <= '9')
            return letter - '0';
        // Folds upper case into lower case. Digits are tested before this, since folding also
        // turns some control characters into digits.
        letter |= 0x20;
        return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
    };
    // Cleared first, so it is empty whenever the result is false; text must not be a view of
    // peerId itself.
    peerId.clear();
    if (text.size() != 2 * kPeerIdSize || std::ranges::any_of(text, [&](char letter) { return digit(letter) < 0; }))
        return false;
    for (size_t i = 0; i < text.size(); i += 2)
        peerId += char(digit(text[i]) << 4 | digit(text[i + 1]));
    return true;
}

// --- What the ends say

static std::string GroupAndKey(const KeyAgreement& keys)
{
    uint8_t shown[KeyAgreement::kPublicSize];
    std::string value;
    AppendVlu(value, kGroup);
    if (!keys.GetPublic(shown))
        return {};
    return value.append(reinterpret_cast<const char*>(shown), sizeof shown);
}

static std::string GroupAlone()
{
    std::string value;
    AppendVlu(value, kGroup);
    return value;
}

RtmfpIdentity::RtmfpIdentity(bool isLasting)
    : isLasting(isLasting)
{
    const std::string key = GroupAndKey(keys);
    if (key.empty())
        return;
    // Without a lasting key the certificate names only the group, and the public key goes into the
    // component instead.
    if (isLasting)
        AppendOption(certificate, kLastingKey, key);
    else
        AppendOption(certificate, kNewKeyGroup, GroupAlone());
    peerId = DigestOf(certificate);
}

std::string MakeKeyingComponent(
    const RtmfpIdentity& identity, const KeyAgreement& keys, const RtmfpWishes& wishes, std::string_view random)
{
    std::string component;
    // The far end finds no new key in a lasting identity's component and so takes the one in the
    // certificate. The keys argument isn't used in that case.
    if (identity.isLasting)
        AppendOption(component, kLastingKey, GroupAlone());
    else
        AppendOption(component, kNewKey, GroupAndKey(keys));
    AppendOption(component, kRandom, random);
    // One byte of wishes, then the length; MacLengthIn skips that first byte.
    std::string mac(1, char(wishes.mac));
    AppendVlu(mac, kUsedMacLength);
    AppendOption(component, kMac, mac);
    AppendOption(component, kNumbers, std::string(1, char(wishes.numbers)));
    return component;
}

// --- What comes of it

static std::string_view KeyIn(std::string_view groupAndKey)
{
    SerialStream in(groupAndKey.data(), groupAndKey.size());
    const uint64_t group = ReadVlu(in);
    const std::string_view key = ReadRest(in);
    return group == kGroup && key.size() == KeyAgreement::kPublicSize ? key : std::string_view();
}

static uint8_t WishIn(std::string_view component, KeyOption option)
{
    const std::string_view value = FindOption(component, option);
    return value.empty() ? 0 : uint8_t(value[0]);
}

static size_t MacLengthIn(std::string_view component)
{
    const std::string_view value = FindOption(component, kMac);
    if (value.empty())
        return 0;
    SerialStream in(value.data() + 1, value.size() - 1);
    const uint64_t length = ReadVlu(in);
    // A length outside kMinMacLength to the digest's size counts as no MAC at all: 16 is taken, 8
    // gives 0.
    return in.Failed() || length < kMinMacLength || length > Sha256::kSize ? 0 : size_t(length);
}

static bool WillUse(KeyOption option, std::string_view component, std::string_view other)
{
    const uint8_t own = WishIn(component, option);
    // The sender decides, and the receiver can only ask. With the default wishes on both sides (1
    // | 2) the sender obeys the other's request; a sender with kWishAsk alone doesn't use it,
    // whatever the receiver asks.
    return (own & kWishAlways) || ((own & kWishObey) && (WishIn(other, option) & kWishAsk));
}

static RtmfpGuard MakeGuard(
    const std::string& secret, const std::string& key, std::string_view sender, std::string_view receiver)
{
    RtmfpGuard guard;
    // The packet key is the front of the digest, while the MAC key is derived from the whole of
    // it, so the two differ.
    std::copy_n(key.begin(), sizeof guard.key, guard.key);
    guard.macKey = HmacOf(secret, key);
    guard.macLength = WillUse(kMac, sender, receiver) ? MacLengthIn(sender) : 0;
    guard.hasNumbers = WillUse(kNumbers, sender, receiver);
    return guard;
}

bool MakeSessionKeys(const KeyAgreement& keys, std::string_view nearComponent, std::string_view farComponent,
    std::string_view farCertificate, bool isInitiator, RtmfpSessionKeys& made)
{
    const std::string_view newKey = KeyIn(FindOption(farComponent, kNewKey));
    // A new key in the component takes precedence over the certificate's. Only without a usable
    // one does the secret depend on the certificate's private key, which is what makes the far end
    // proven.
    made.isProven = newKey.empty();
    const std::string_view farKey = made.isProven ? KeyIn(FindOption(farCertificate, kLastingKey)) : newKey;
    const std::string secret
        = farKey.empty() ? std::string() : keys.SharedSecret(reinterpret_cast<const uint8_t*>(farKey.data()));
    if (secret.empty())
        return false;

    const std::string own(nearComponent);
    const std::string other(farComponent);
    // Ordered by role rather than by near and far: the initiator's own component is the
    // responder's other one, so both ends hash the same strings.
    const std::string& initiator = isInitiator ? own : other;
    const std::string& responder = isInitiator ? other : own;
    const std::string fromInitiator = HmacOf(secret, HmacOf(responder, initiator));
    const std::string fromResponder = HmacOf(secret, HmacOf(initiator, responder));
    // The roles cross over here: what is out for one end is in for the other. The component of
    // whoever sends in that direction comes first, as its wishes and MAC length apply.
    made.out = MakeGuard(secret, isInitiator ? fromInitiator : fromResponder, own, other);
    made.in = MakeGuard(secret, isInitiator ? fromResponder : fromInitiator, other, own);
    // This end's near nonce equals the other's far nonce.
    made.nearNonce = HexOf(HmacOf(secret, own));
    made.farNonce = HexOf(HmacOf(secret, other));
    return true;
}
