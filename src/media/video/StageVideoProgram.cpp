#include "media/video/StageVideoProgram.h"

#include "display/ShaderTokenBuilder.h"
#include "display/StereoSettings.h"

static constexpr uint32_t kVersion = 0xffff0201; // pixel programs 2.x
static constexpr uint32_t kEnd = 0xffff;
static constexpr int kFirstFreeConstant = 13;

static constexpr ShaderRegister kColour = { 0, ShaderRegister::kTemporary };
static constexpr ShaderRegister kSum = { 4, ShaderRegister::kTemporary };

static void SampleView(ShaderTokenBuilder& out, int view)
{
    constexpr int kRgb = 0;
    BuildVideoConversionShader(out, kRgb, false, view > 0);
}

// Each view adds its red, green and blue to all colours of the mixture.
static void MixViews(ShaderTokenBuilder& out)
{
    for (int view = 0; view < 2; view++) {
        SampleView(out, view);
        const int channels[] = { kReadX, kReadY, kReadZ };
        for (int i = 0; i < 3; i++) {
            const uint32_t row = SourceRegister({ kStereoRowConstant + 2 * i + view, ShaderRegister::kConstant });
            const bool isLast = view == 1 && i == 2;
            if (view == 0 && i == 0)
                out.AppendMul(DestinationRegister(kSum), SourceRegister(kColour, channels[i]), row);
            else
                out.AppendMad(DestinationRegister(isLast ? kColour : kSum), SourceRegister(kColour, channels[i]), row,
                    SourceRegister(kSum));
        }
    }
}

void BuildStageVideoProgram(ShaderTokenBuilder& out, const StereoSettings* stereo, bool hasAlpha)
{
    out.Push(kVersion);
    out.nextConstant = kFirstFreeConstant;
    if (stereo && stereo->layout != StereoSettings::kOneView && stereo->output == StereoSettings::kMixedColors)
        MixViews(out);
    else
        SampleView(out, 0);
    if (!hasAlpha) {
        const ShaderRegister one = { out.DefineConstant(1, 1, 1, 1), ShaderRegister::kConstant };
        out.AppendMov(DestinationRegister(kColour, kWriteW), SourceRegister(one, kReadW));
    }
    out.AppendMov(DestinationRegister({ 0, ShaderRegister::kOutputColor }), SourceRegister(kColour));
    out.Push(kEnd);
}
