#pragma once

#include "HarmlessBases.h"
#include "capture/sound/SoundFormat.h"
#include "memory/CharString.h"
#include "memory/FixedSizeHeap.h"
#include "memory/OwnedPtr.h"
#include "swf/SoundRecord.h"

HARMLESS_BASES_BEGIN

class CorePlayer;
class ScriptSoundSource;

// Whether data follow those that a decoder had before, or it forgets them.
enum class SoundFeed { fresh, continued };

// One sound as samples, pulled by the mixer, by the players of incoming sound, or by a
// script that reads it.
//
// Decode gives frames in the format that SoundFormat names for the record: interleaved,
// left first, 8 bits unsigned or 16 bits signed. A channel's decoder is driven under the
// mixer's lock, any other by its owner alone.
class SoundDecoder : public FixedObject {
public:
    static constexpr int kUnlimited = 1 << 30;

    explicit SoundDecoder(CorePlayer* player)
        : m_player(player)
    {
    }
    virtual ~SoundDecoder() = default;
    SoundDecoder(const SoundDecoder&) = delete;
    SoundDecoder& operator=(const SoundDecoder&) = delete;

    // Takes the record's data. With scanLength the record's sample count is worked out, where data tell it.
    virtual int Start(SoundRecord* record, SoundFeed kind, bool scanLength = false);
    virtual void Reload(SoundRecord* record) { }
    // How many frames were made, up to count. A null output: that many are left out.
    virtual int Decode(void* output, int count) = 0;
    virtual int GetStatus() { return 0; } // kFailed or kEnded: nothing will come any more
    // Samples in place of a packet that was lost; 0 where the codec has none.
    virtual int Conceal(int16_t* output, int count) { return 0; }
    virtual int GetAvailableSamples() { return kUnlimited; }
    virtual int GetActivity() { return 100; } // percent, of a voice
    virtual bool Describe(CharString* text) { return false; }
    // Null for all others. The record may have become a script's since it was made.
    virtual ScriptSoundSource* AsScriptSource() { return nullptr; }

    static constexpr int kFailed = 3;
    static constexpr int kEnded = 4;

protected:
    virtual int Setup(SoundRecord* record, bool reset); // the rest of Start; the base asserts

    SoundRecord* m_sound = nullptr;
    const uint8_t* m_data = nullptr; // the record's, taken by Start
    CorePlayer* const m_player;
};

// By SoundFormat::Key; null for others and without memory.
SoundDecoder* CreateSoundDecoder(uint32_t key, CorePlayer* player);

// The decoders of one owner, made when needed. Formats that one class decodes share one.
class SoundDecoderCache {
public:
    explicit SoundDecoderCache(CorePlayer* player)
        : m_player(player)
    {
    }

    SoundDecoder* Get(uint32_t key, bool create); // null: none

private:
    CorePlayer* const m_player;
    OwnedPtr<SoundDecoder> m_decoders[16]; // by codec
};

// Lowers the sample count of a new sound to what its data can hold.
void ClampSoundSampleCount(SoundRecord& sound);

HARMLESS_BASES_END
