/*
 * Checks key agreement, HMAC, the AES counter stream and signatures, partly against published
 * vectors and partly by letting two fresh objects deal with each other. Random keys have no fixed
 * results, so those cases compare both ends or expect a refusal. A refused public number shows as
 * an empty secret, a refused signature as false.
 */
#include "SecretChannels.h"

#include <cstring>
#include <gtest/gtest.h>

TEST(SecretChannels, BothEndsGetTheSameSecretAndNobodyAKnownOne)
{
    const KeyAgreement ann, ben;
    uint8_t fromAnn[256], fromBen[256];
    ASSERT_TRUE(ann.GetPublic(fromAnn) && ben.GetPublic(fromBen));
    const std::string secret = ann.SharedSecret(fromBen);
    // Two failures would give two empty strings, which are equal; the length rules that out before
    // the comparison.
    EXPECT_GT(secret.size(), 200u);
    EXPECT_TRUE(secret == ben.SharedSecret(fromAnn));
    uint8_t bad[256] = {};
    EXPECT_EQ(ann.SharedSecret(bad), "");
    // Read with its highest byte first, the number is now 1, and each power of 1 is 1 whatever the
    // private key.
    bad[255] = 1;
    EXPECT_EQ(ann.SharedSecret(bad), "");
    memset(bad, 255, sizeof bad); // above the prime
    EXPECT_EQ(ann.SharedSecret(bad), "");
}

// Vectors of RFC 4231 and of NIST SP 800-38A.
TEST(SecretChannels, CiphersAreThePublishedOnes)
{
    uint8_t digest[32];
    HmacSha256("Jefe", "what do ya want for nothing?", digest);
    EXPECT_EQ(digest[0] << 8 | digest[1], 0x5bdc);
    EXPECT_EQ(digest[31], 0x43);

    const uint8_t key[]
        = { 0x2b, 0x7e, 0x15, 0x16, 0x28, 0xae, 0xd2, 0xa6, 0xab, 0xf7, 0x15, 0x88, 0x09, 0xcf, 0x4f, 0x3c };
    uint8_t counter[16];
    for (int i = 0; i < 16; i++)
        counter[i] = uint8_t(0xf0 + i);
    uint8_t text[] = { 0x6b, 0xc1, 0xbe, 0xe2, 0x2e, 0x40, 0x9f, 0x96, 0xe9, 0x3d, 0x7e, 0x11, 0x73, 0x93, 0x17, 0x2a };
    AesCounterStream stream(key, counter);
    // The second call has to go on at byte 5 of the same 16-byte block; a stream that began afresh
    // would spoil the last byte.
    stream.Apply(text, 5); // in pieces
    stream.Apply(text + 5, 11);
    EXPECT_EQ(text[0] << 8 | text[1], 0x874d);
    EXPECT_EQ(text[15], 0xce);
}

// The first vector is that of RFC 8032 for an empty text.
TEST(SecretChannels, SignaturesHoldForOneKeyAndOneText)
{
    const auto bytes = [](const char* digits) {
        std::string out;
        // Each pair of digits makes a byte, so their number must be even, or the step would jump
        // over the terminating zero.
        for (; *digits; digits += 2)
            out += char(std::stoi(std::string(digits, 2), nullptr, 16));
        return out;
    };
    const std::string known = bytes("d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a");
    const std::string signature = bytes("e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e06522490155"
                                        "5fb8821590a33bacc61e39701cf9b46bd25bf5f0595bbe24655141438e7a100b");
    EXPECT_TRUE(IsSignedBy(known, "", signature));
    EXPECT_FALSE(IsSignedBy(known, "x", signature));

    const SigningKey ann, ben;
    const std::string mark = ann.Sign("film 1");
    EXPECT_TRUE(IsSignedBy(ann.Public(), "film 1", mark));
    EXPECT_FALSE(IsSignedBy(ann.Public(), "film 2", mark));
    EXPECT_FALSE(IsSignedBy(ben.Public(), "film 1", mark));
    EXPECT_FALSE(IsSignedBy(ann.Public(), "film 1", mark.substr(1)));
    EXPECT_FALSE(IsSignedBy("short", "film 1", mark));
}
