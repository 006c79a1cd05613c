#include "capture/voice/IncomingAudioPlayer.h"
#include "capture/voice/PulledSpeakers.h"
#include "tools/testkit/Fuzz.h"

#include <algorithm>

// A byte says how long a message is (0: silence), the next two what time it bears; before each
// message some sound is played.
FUZZ_TARGET(IncomingVoice)
{
    static PulledSpeakers s_speakers;
    IncomingAudioPlayer voice(*s_speakers.player.player);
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
