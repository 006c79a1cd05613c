#pragma once

#include "VoiceEngine.h"

#include <speex/speex_echo.h>
#include <speex/speex_preprocess.h>

// Takes the loudspeaker out of a microphone's blocks of 20 ms at 16000 Hz. What is left is never
// louder than what was recorded.
class EchoCanceller {
public:
    static constexpr int kRate = 16000;
    static constexpr int kBlock = kRate / 50;

    explicit EchoCanceller(const VoiceEngineOptions& options);
    ~EchoCanceller();
    EchoCanceller(const EchoCanceller&) = delete;
    EchoCanceller& operator=(const EchoCanceller&) = delete;

    // Played is what sounded while the block was recorded. Answers whether the user speaks.
    bool Process(const int16_t* recorded, const int16_t* played, int16_t* out);

private:
    bool IsPlaying(const int16_t* played);
    void KeepDown(int16_t* samples, double recorded);

    const int m_mode;
    SpeexEchoState* m_echo = nullptr; // null where there are no echoes to be taken out
    SpeexPreprocessState* const m_preprocessor;
    int m_playingBlocks = 0;     // since it was last heard, backwards
    double m_recordedBefore = 0; // the energy of the last block
};
