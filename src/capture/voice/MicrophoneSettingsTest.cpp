#include "capture/voice/MicrophoneSettings.h"

#include <gtest/gtest.h>

TEST(MicrophoneSettings, ChoosePacketsByCodecAndRate)
{
    const struct {
        const char* codec;
        int rate;
        int kept; // kHz
        VoiceFormat format;
    } cases[] = {
        { "nellymoser", 0, 5, { 0x62, 5512, 256 } },
        { "nellymoser", 8, 8, { 0x52, 8000, 256 } },
        { "nellymoser", 9, 11, { 0x66, 11025, 512 } },
        { "nellymoser", 12, 16, { 0x42, 16000, 768 } },
        { "nellymoser", 22, 22, { 0x6a, 22050, 1024 } },
        { "nellymoser", 100, 44, { 0x6e, 44100, 2048 } },
        { "SPEEX", 44, 16, { 0xb2, 16000, 640 } },
        { "pcma", 44, 8, { 0x72, 8000, 160 } },
        { "PcmU", 5, 8, { 0x82, 8000, 160 } },
        { "aac", 5, 11, { 0xa6, 11025, 1024 } },
        { "aac", 12, 22, { 0xaa, 22050, 1024 } },
        { "aac", 44, 44, { 0xae, 44100, 1024 } },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.codec << " " << c.rate);
        MicrophoneSettings settings;
        EXPECT_TRUE(settings.SetCodec(c.codec));
        settings.SetRate(c.rate);
        EXPECT_EQ(settings.Rate(), c.kept);
        EXPECT_EQ(settings.Format().soundByte, c.format.soundByte);
        EXPECT_EQ(settings.Format().rate, c.format.rate);
        EXPECT_EQ(settings.Format().samples, c.format.samples);
    }
}

TEST(MicrophoneSettings, KeepValuesWithinTheirLimits)
{
    MicrophoneSettings settings;
    settings.SetFramesPerPacket(5);
    settings.SetEncodeQuality(9);
    EXPECT_EQ(settings.FramesPerPacket(), 2); // these are for other codecs
    EXPECT_EQ(settings.EncodeQuality(), 6);
    EXPECT_FALSE(settings.SetCodec("mp3"));
    EXPECT_STREQ(settings.CodecName(), "nellymoser");
    settings.SetCodec("speex");
    settings.SetFramesPerPacket(12);
    settings.SetEncodeQuality(-1);
    settings.SetNoiseSuppression(7);
    EXPECT_EQ(settings.FramesPerPacket(), 8);
    EXPECT_EQ(settings.EncodeQuality(), 0);
    EXPECT_EQ(settings.NoiseSuppression(), 0);
    settings.SetSilence(120, -5);
    EXPECT_EQ(settings.SilenceLevel(), 100);
    EXPECT_EQ(settings.SilenceTimeoutMs(), 0);
    settings.SetSilence(NAN, -1);
    EXPECT_EQ(settings.SilenceLevel(), 0);
    EXPECT_EQ(settings.SilenceTimeoutMs(), 2000);
    const std::pair<double, float> gains[] = { { 50, 1 }, { 0.0005, 0 }, { 250, 10 }, { NAN, 0 } };
    for (const auto& [gain, factor] : gains) {
        settings.SetGain(gain);
        EXPECT_FLOAT_EQ(settings.GainFactor(), factor) << gain;
    }
}
