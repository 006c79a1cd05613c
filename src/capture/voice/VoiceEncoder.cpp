#include "capture/voice/VoiceEncoder.h"

#include "capture/sound/SoundFormat.h"
#include "capture/voice/CAACEncoder.h"
#include "codecs/speech/G711.h"
#include "codecs/speech/NellyCodec.h"

#include <array>
#include <random>
#include <speex/speex.h>
#include <speex/speex_preprocess.h>

namespace {

class NellyVoiceEncoder final : public VoiceEncoder {
public:
    explicit NellyVoiceEncoder(uint8_t soundByte)
        : m_soundByte(soundByte)
    {
        nellyenc_create(&m_codec);
    }
    ~NellyVoiceEncoder() override
    {
        if (m_codec)
            nellyenc_destroy(&m_codec);
    }
    bool Encode(int16_t* samples, size_t count, const MicrophoneSettings&, std::vector<uint8_t>& body) override
    {
        const size_t frames = count / kNellyFrameSamples;
        body.assign(1 + frames * kNellyFrameBytes, m_soundByte);
        for (size_t i = 0; i < frames; i++) {
            NellyCodecIO io = {};
            io.samples = samples + i * kNellyFrameSamples;
            io.sampleCount = kNellyFrameSamples;
            io.buffer = body.data() + 1 + i * kNellyFrameBytes;
            io.size = kNellyFrameBytes;
            if (nellyenc_encode(m_codec, &io) != kNellyOk)
                return false;
        }
        return true;
    }

private:
    const uint8_t m_soundByte;
    NellyCodec* m_codec = nullptr;
};

class G711VoiceEncoder final : public VoiceEncoder {
public:
    explicit G711VoiceEncoder(uint8_t soundByte)
        : m_soundByte(soundByte)
    {
    }
    bool Encode(int16_t* samples, size_t count, const MicrophoneSettings&, std::vector<uint8_t>& body) override
    {
        const bool isALaw = SoundFormat(m_soundByte).key == SoundFormat::kALaw;
        body.assign(1, m_soundByte);
        for (size_t i = 0; i < count; i++)
            body.push_back(isALaw ? G711LinearToALaw(samples[i]) : G711LinearToMuLaw(samples[i]));
        return true;
    }

private:
    const uint8_t m_soundByte;
};

class AacVoiceEncoder final : public VoiceEncoder {
public:
    explicit AacVoiceEncoder(const VoiceFormat& format)
        : m_soundByte(format.soundByte)
        , m_encoder(format.rate, 1)
    {
    }
    std::vector<uint8_t> Configuration() const override
    {
        std::vector<uint8_t> body = { m_soundByte, kHeader };
        body.insert(
            body.end(), m_encoder.Configuration(), m_encoder.Configuration() + CAACEncoder::kConfigurationLength);
        return body;
    }
    bool Encode(int16_t* samples, size_t count, const MicrophoneSettings&, std::vector<uint8_t>& body) override
    {
        m_encoder.PutSamples(samples, count);
        const uint8_t* frame;
        size_t length;
        if (!m_encoder.NextFrame(frame, length))
            return false;
        body = { m_soundByte, kFrame };
        body.insert(body.end(), frame, frame + length);
        return true;
    }

private:
    enum : uint8_t { kHeader, kFrame };

    const uint8_t m_soundByte;
    CAACEncoder m_encoder;
};

// Digital silence sounds like a broken line, and some decoders take long over it.
class ComfortNoise {
public:
    ComfortNoise()
    {
        std::minstd_rand random;
        for (int16_t& sample : m_samples)
            sample = int16_t(int(random() % 5) - 2);
    }
    void Replace(int16_t* frame, int count) const
    {
        constexpr float kQuiet = 3;
        float energy = 0;
        for (int i = 0; i < count; i++)
            energy += float(frame[i]) * float(frame[i]);
        if (energy / float(count) < kQuiet)
            std::copy_n(m_samples.data(), count, frame);
    }

private:
    std::array<int16_t, 320> m_samples;
};

class SpeexVoiceEncoder final : public VoiceEncoder {
public:
    explicit SpeexVoiceEncoder(const VoiceFormat& format)
        : m_soundByte(format.soundByte)
        , m_codec(speex_encoder_init(speex_lib_get_mode(SPEEX_MODEID_WB)))
        , m_preprocessor(speex_preprocess_state_init(kFrame, format.rate))
    {
        int isOn = 1;
        speex_preprocess_ctl(m_preprocessor, SPEEX_PREPROCESS_SET_DENOISE, &isOn);
        speex_bits_init(&m_bits);
    }
    ~SpeexVoiceEncoder() override
    {
        speex_bits_destroy(&m_bits);
        speex_preprocess_state_destroy(m_preprocessor);
        speex_encoder_destroy(m_codec);
    }
    bool Encode(int16_t* samples, size_t count, const MicrophoneSettings& settings, std::vector<uint8_t>& body) override
    {
        int quality = settings.EncodeQuality();
        int detectsVoice = settings.DetectsVoice();
        int suppression = settings.NoiseSuppression();
        speex_encoder_ctl(m_codec, SPEEX_SET_QUALITY, &quality);
        speex_encoder_ctl(m_codec, SPEEX_SET_VAD, &detectsVoice);
        speex_preprocess_ctl(m_preprocessor, SPEEX_PREPROCESS_SET_NOISE_SUPPRESS, &suppression);

        speex_bits_reset(&m_bits);
        for (size_t i = 0; i + kFrame <= count; i += kFrame) {
            int16_t* const frame = samples + i;
            if (suppression < 0)
                speex_preprocess_run(m_preprocessor, frame);
            m_noise.Replace(frame, kFrame);
            speex_encode_int(m_codec, frame, &m_bits);
        }
        body.assign(1 + size_t(speex_bits_nbytes(&m_bits)), m_soundByte);
        speex_bits_write(&m_bits, reinterpret_cast<char*>(body.data() + 1), int(body.size() - 1));
        return true;
    }

private:
    static constexpr int kFrame = 320;

    const uint8_t m_soundByte;
    void* const m_codec;
    SpeexPreprocessState* const m_preprocessor;
    SpeexBits m_bits;
    const ComfortNoise m_noise;
};

} // namespace

VoiceEncoder* VoiceEncoder::Create(const MicrophoneSettings& settings)
{
    using Codec = MicrophoneSettings::Codec;
    const VoiceFormat format = settings.Format();
    switch (settings.GetCodec()) {
    case Codec::nellymoser:
        return new NellyVoiceEncoder(format.soundByte);
    case Codec::speex:
        return new SpeexVoiceEncoder(format);
    case Codec::pcma:
    case Codec::pcmu:
        return new G711VoiceEncoder(format.soundByte);
    case Codec::aac:
        return new AacVoiceEncoder(format);
    }
    return nullptr;
}
