#pragma once

#include <cstdint>

struct _snd_pcm;

// Keeps the sound library from writing to the program's output. Before its first use.
void SilenceSoundLibrary();

// The user's default sound device. It takes what is written early or late as it likes; a
// device that isn't there takes everything and plays nothing.
class SoundCard {
public:
    // At most so much sound waits in the device, where it can tell.
    static constexpr int kBufferMs = 50;

    SoundCard(int rate, int channels, int bits);
    ~SoundCard();
    SoundCard(const SoundCard&) = delete;
    SoundCard& operator=(const SoundCard&) = delete;

    // How many of the frames it took; it never waits.
    int Write(const uint8_t* frames, int count);
    // Frames that it holds and hasn't played; 0 when it keeps no time.
    int Waiting();
    void Drop();   // forgets what waits
    void GiveUp(); // on the device: from now on nothing is played

    // A device that went away while it played, as when its server starts anew, may come back.
    bool HasVanished() const { return m_hasVanished; }
    void Open(); // it may take its time

private:
    void Recover(int error);

    const int m_rate;
    const int m_channels;
    const int m_bits;
    _snd_pcm* m_device = nullptr;
    bool m_hasVanished = false;
};
