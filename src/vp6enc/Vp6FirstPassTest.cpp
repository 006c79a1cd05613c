#include "tools/testkit/HeapTest.h"
#include "vp6enc/Vp6Compressor.h"
#include "vp6enc/Vp6FrameDecoder.h"
#include "vp6enc/Vp6TestPictures.h"

using Vp6TwoPasses = HeapTest;

// A scene that changes after 20 frames.
TEST_F(Vp6TwoPasses, TheSecondKnowsWhatTheFirstSaw)
{
    constexpr int kFrames = 40;
    constexpr int kCut = 20;
    Vp6EncoderSettings settings;
    ASSERT_TRUE(Vp6FirstPass::NameFile(settings, "vp6-two-passes.fpf"));
    settings.SetSize(128, 96);
    settings.KeyFrameDataTarget = 44;
    settings.TargetBitRate = 200;
    settings.Version = 4;
    settings.Quality = 63;
    std::vector<uint8_t> output(Vp6Compressor::GetMostBytes(128, 96));
    std::string keys[2];
    for (int pass = 0; pass < 2; pass++) {
        settings.Mode = pass ? 4 : 3;
        std::unique_ptr<Vp6Compressor> encoder(Vp6Compressor::Create(settings));
        std::unique_ptr<Vp6FrameDecoder> decoder(new Vp6FrameDecoder);
        for (int i = 0; i < kFrames; i++) {
            const Vp6TestPicture picture(128, 96, i, i >= kCut);
            bool isKey = false;
            const size_t size = encoder->Compress(picture.Image(), output.data(), output.size(), isKey);
            ASSERT_GT(size, 0u);
            ASSERT_EQ(decoder->Decode(output.data(), size), kVp6Ok);
            if (isKey)
                keys[pass] += std::to_string(i) + " ";
        }
    }
    EXPECT_EQ(keys[0], "0 20 ");
    EXPECT_EQ(keys[1], "0 20 ");

    Vp6FirstPass statistics;
    ASSERT_TRUE(statistics.OpenForReading(settings));
    EXPECT_EQ(statistics.GetCount(), kFrames);
    EXPECT_EQ(statistics.GetSummary().count, kFrames);
    EXPECT_EQ(statistics.GetSummary().key, 2);
    EXPECT_EQ(statistics.GetRecords()[0].frame, 1);
    EXPECT_EQ(statistics.GetRecords()[0].golden, 1);

    settings.DeleteFirstPassFiles = 1;
    Vp6FirstPass::DeleteFiles(settings);
    EXPECT_FALSE(statistics.OpenForReading(settings));
    // Without statistics it is coded in one pass.
    std::unique_ptr<Vp6Compressor> encoder(Vp6Compressor::Create(settings));
    bool isKey = false;
    EXPECT_GT(encoder->Compress(Vp6TestPicture(128, 96, 0).Image(), output.data(), output.size(), isKey), 0u);
}
