#include "capture/voice/EnhancedMicrophoneManager.h"

#include "capture/voice/MicrophoneProvider.h"
#include "capture/voice/SpeakerProvider.h"
#include "memory/PlayerEntryGuard.h"
#include "runtime/PlayerTrace.h"

#include <utility>

namespace {

class EnhMicrophoneProvider final : public MicrophoneProvider {
public:
    EnhMicrophoneProvider(std::shared_ptr<VoiceEngine> engine, int turn, const VoiceFormat& format)
        : m_engine(std::move(engine))
        , m_turn(turn)
        , m_format(format)
    {
    }
    ~EnhMicrophoneProvider() override { VoiceEngineReleaseInput(m_engine.get(), m_turn); }
    Answer Read(int16_t* samples) override
    {
        if (!VoiceEngineHasInput(m_engine.get(), m_turn))
            return Answer::gone;
        return VoiceEngineRead(m_engine.get(), m_format.rate, samples, m_format.samples, m_hasVoice) ? Answer::packet
                                                                                                     : Answer::nothing;
    }
    bool IsEnhanced() const override { return true; }
    int VoiceDetected() const override { return m_hasVoice; }

private:
    const std::shared_ptr<VoiceEngine> m_engine;
    const int m_turn; // it ends when another microphone has the next one
    const VoiceFormat m_format;
    bool m_hasVoice = false;
};

class EnhSpeakerProvider final : public SpeakerProvider {
public:
    EnhSpeakerProvider(std::shared_ptr<VoiceEngine> engine, SpeakerSource& source)
        : m_engine(std::move(engine))
        , m_output(VoiceEngineAddOutput(m_engine.get(), Pull, &source))
    {
    }
    ~EnhSpeakerProvider() override { VoiceEngineRemoveOutput(m_engine.get(), m_output); }

private:
    static void Pull(void* source, int16_t* out, int frames)
    {
        PlayerEntryGuard::Run(nullptr, [&] { static_cast<SpeakerSource*>(source)->Pull(out, frames); });
    }

    const std::shared_ptr<VoiceEngine> m_engine;
    VoiceEngineOutput* const m_output;
};

} // namespace

bool EnhancedMicrophoneManager::SetUseEnhanced(bool isOn)
{
    std::shared_ptr<VoiceEngine> ended; // its thread may call back: outside the lock
    const LockGuard guard(m_lock);
    const bool isSame = isOn == m_isWanted;
    if (isSame && (!isOn || m_engine))
        return false;
    PlayerTrace("EnhancedMicrophoneManager::SetUseEnhanced(%d)\n", int(isOn));
    m_isWanted = isOn;
    ended.swap(m_engine);
    if (isOn) {
        if (VoiceEngine* const engine = VoiceEngineCreate())
            m_engine.reset(engine, VoiceEngineDestroy);
    }
    return !isSame || m_engine; // the first microphone may come after the wish
}

std::shared_ptr<VoiceEngine> EnhancedMicrophoneManager::Engine()
{
    const LockGuard guard(m_lock);
    return m_engine;
}

bool EnhancedMicrophoneManager::IsRunning()
{
    return Engine() != nullptr;
}

MicrophoneProvider* EnhancedMicrophoneManager::OpenMicrophone(int device, const VoiceFormat& format)
{
    const LockGuard guard(m_lock);
    const int turn = m_engine ? VoiceEngineSelectInput(m_engine.get(), UINT(device)) : 0;
    if (!turn)
        return nullptr;
    PlayerTrace("Creating Enhanced Microphone, idx: %d\n", device);
    return new EnhMicrophoneProvider(m_engine, turn, format);
}

SpeakerProvider* EnhancedMicrophoneManager::OpenSpeaker(SpeakerSource& source)
{
    std::shared_ptr<VoiceEngine> engine = Engine();
    if (!engine)
        return nullptr;
    PlayerTrace("Creating Enhanced Speaker\n");
    return new EnhSpeakerProvider(std::move(engine), source);
}
