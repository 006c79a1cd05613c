#pragma once

#include <cstddef>
#include <cstdint>

// All that can be tuned about the encoder. Rates count kilobits a second, buffer levels
// BufferLevelUnit, and -999 stands for what the mode brings.
struct Vp6EncoderSettings {
    static constexpr int32_t kByMode = -999;
    static constexpr size_t kTextSize = 512;

    int32_t FrameSize = 0; // width << 16 | height, in whole macroblocks
    int32_t TargetBitRate = 300;
    int32_t FrameRate = 0; // 0: OutputFrameRate
    int32_t KeyFrameFrequency = 360;
    int32_t KeyFrameDataTarget = 0; // kilobits
    int32_t Quality = 56;           // 0 to 63, from fine to coarse: where the quantiser begins
    int32_t AllowDF = 0;            // to drop frames; needs the buffer model
    int32_t QuickCompress = kByMode;
    int32_t AutoKeyFrameEnabled = 1;
    int32_t AutoKeyFrameThreshold = 80;
    int32_t MinimumDistanceToKeyFrame = 4;
    int32_t ForceKeyFrameEvery = 360;
    int32_t NoiseSensitivity = 0; // of the denoiser
    int32_t AllowSpatialResampling = 0;
    int32_t HScale = 1;
    int32_t HRatio = 1;
    int32_t VScale = 1;
    int32_t VRatio = 1;
    int32_t ScalingMode = 0;
    int32_t FixedQ = 0;
    int32_t StartingBufferLevel = 4;
    int32_t OptimalBufferLevel = 5;   // above 0 there is a buffer model
    int32_t DropFramesWaterMark = 20; // percent of it, as these
    int32_t ResampleDownWaterMark = 35;
    int32_t ResampleUpWaterMark = 45;
    int32_t OutputFrameRate = 30;
    int32_t Speed = 4; // 0 to 16
    int32_t ErrorResilientMode = 0;
    int32_t Version = 0;
    int32_t NoAdaptiveGolden = 0;
    int32_t SpareParameter4 = kByMode;
    int32_t BestAllowedQ = 4; // 1 to 64: the quantiser stays below 64 less this
    int32_t UnderShootPct = 90;
    int32_t MaxAllowedDatarate = 100; // percent
    int32_t MaximumBufferSize = 6;
    int32_t TwoPassVBREnabled = kByMode;
    int32_t TwoPassVBRBias = 70;
    int32_t TwoPassVBRMaxSection = 400;
    int32_t TwoPassVBRMinSection = 40;
    int32_t Pass = kByMode; // code that encodes a recording twice would set it
    int32_t Mode = 1;
    int32_t EndUsage = 0; // 1: streaming
    int32_t DeleteFirstPassFiles = 0;
    int32_t Sharpness = 7; // 0 to 10
    int32_t BufferLevelUnit = 1;
    char FirstPassFile[kTextSize] = "";
    char SpareText1[kTextSize] = "";
    char SpareText2[kTextSize] = "";

    int Width() const { return int(uint32_t(FrameSize) >> 16); }
    int Height() const { return FrameSize & 0xffff; }
    void SetSize(int width, int height); // rounded up
    void Limit();                        // values that index tables and divide
};

// Settings as callers hand them over: a record of little-endian words at fixed offsets.
struct Vp6StateRecord {
    static constexpr size_t kLeastSize = 1768; // that is read
    static constexpr size_t kWholeSize = 2056; // that is written
    static constexpr int32_t kSettingsLength = 1760;

    // Colour takes all of it; alpha, if given, the few values of its own on top of colour's.
    static void Read(const uint8_t* record, Vp6EncoderSettings& colour, Vp6EncoderSettings* alpha);
    static void Write(const Vp6EncoderSettings& settings, uint32_t codec, uint8_t* record);
    // The same as decimal numbers, the codec first. False when that is another one.
    static bool ReadText(const char* text, uint32_t codec, Vp6EncoderSettings& colour, Vp6EncoderSettings* alpha);
};
