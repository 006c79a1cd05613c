#include "capture/sound/PlayerSounds.h"
#include "capture/voice/IncomingAudioPlayer.h"
#include "capture/voice/Win32SpeakerManager.h"
#include "tools/testkit/Fuzz.h"
#include "tools/testkit/TestPlayer.h"

#include <algorithm>
#include <cstring>

namespace {

// Nobody listens but the test.
class PulledSpeakers : public Win32SpeakerManager {
public:
    using Win32SpeakerManager::Win32SpeakerManager;
    SpeakerProvider* CreateSpeakerProvider(SpeakerSource&) override { return nullptr; }
};

struct VoicePlayer {
    VoicePlayer()
        : speakers(player.globals)
    {
        player.globals.speakers = &speakers;
        PlayerSounds::Attach(*player.player);
    }
    TestPlayer player;
    PulledSpeakers speakers;
};

} // namespace

// A byte says how long a message is (0: silence), the next two what time it bears; before each
// message some sound is played.
FUZZ_TARGET(IncomingVoice)
{
    static VoicePlayer s_player;
    IncomingAudioPlayer voice(*s_player.player.player);
    int16_t out[2 * 882];
    while (size >= 3) {
        const size_t length = std::min<size_t>(data[0], size - 3);
        const std::shared_ptr<TCMessage> message(TCMessage::Create(uint32_t(length)));
        message->Append(data + 3, uint32_t(length));
        message->SetTimestamp(uint32_t(data[1] << 24 | data[2] * 5));
        voice.PlayMessage(message);
        voice.Pull(out, 882);
        voice.Pull(out, 441);
        data += 3 + length;
        size -= 3 + length;
    }
    for (int i = 0; i < 10; i++)
        voice.Pull(out, 882);
}
