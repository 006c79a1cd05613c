// Sounds of scripts, heard through the mixer.

#include "capture/sound/MixerFixture.h"
#include "scriptapi/MoviePlayer.h"

namespace {

class ScriptSounds : public testing::Test {
protected:
    ScriptSounds()
        : mixer(player.globals)
    {
        player.services.mixer = &mixer;
    }

    // What a program traces while it is heard.
    std::string Play(const char* program, int frames = 30)
    {
        std::string traces = player.Run(MoviePlayer::Compile(program));
        for (int i = 0; i < frames; i++) {
            const std::vector<int16_t> more = mixer.Mix(2);
            heard.insert(heard.end(), more.begin(), more.end());
            player.RunFrames(1);
        }
        return traces + MoviePlayer::TakeOutput();
    }

    MoviePlayer player;
    TestMixer mixer;
    std::vector<int16_t> heard;
};

TEST_F(ScriptSounds, ChannelsTellPositionAndEnd)
{
    EXPECT_EQ(Play("import zyrel.events.*; import zyrel.media.*; import zyrel.utils.ByteArray;"
                   "const bytes:ByteArray = new ByteArray();"
                   "for (var i:int = 0; i < 22050; i++) bytes.writeFloat(0.5);"
                   "bytes.position = 0;"
                   "const sound:Sound = new Sound();"
                   "sound.loadPCMFromByteArray(bytes, 22050, 'float', false);"
                   "const channel:SoundChannel = sound.play(100, 0, new SoundTransform(0.5));"
                   "channel.addEventListener(Event.SOUND_COMPLETE, function(e:Event):void {"
                   "    trace(e.target == channel, Math.round(channel.position), channel.leftPeak); });"
                   "trace(channel.position, channel.soundTransform.volume);"),
        "100 0.5\ntrue 500 0\n");
    EXPECT_EQ(heard[1000], 8192);
    EXPECT_EQ(std::count_if(heard.begin(), heard.end(), [](int16_t s) { return s != 0; }), 2 * (22050 - 4410));
}

TEST_F(ScriptSounds, ScriptsFeedSamples)
{
    EXPECT_EQ(Play("import zyrel.events.*; import zyrel.media.*;"
                   "const sound:Sound = new Sound();"
                   "var asked:int = 0;"
                   "sound.addEventListener('sampleData', function(e:SampleDataEvent):void {"
                   "    const count:int = ++asked < 10 ? 4096 : 1000;"
                   "    for (var i:int = 0; i < count; i++) {"
                   "        e.data.writeFloat((e.position + i) % 1000 / 1000);"
                   "        e.data.writeFloat(0.25);"
                   "    }"
                   "});"
                   "const channel:SoundChannel = sound.play();"
                   "channel.addEventListener('soundComplete', function(e:Event):void { trace(asked); });"),
        "10\n");
    constexpr int kFrames = 9 * 4096 + 1000;
    ASSERT_GT(int(heard.size()), 2 * kFrames);
    for (int i = 0; i < kFrames; i++) {
        ASSERT_NEAR(heard[2 * i], i % 1000 * 32.768, 1) << i;
        ASSERT_EQ(heard[2 * i + 1], 8192);
    }
    EXPECT_EQ(heard[2 * kFrames], 0);
}

TEST_F(ScriptSounds, HandlersMayStopOrGiveTooMuch)
{
    EXPECT_EQ(Play("import zyrel.events.*; import zyrel.media.*;"
                   "const odd:Sound = new Sound();"
                   "odd.addEventListener('sampleData', function(e:SampleDataEvent):void { e.data.writeByte(1); });"
                   "odd.play();"
                   "const loud:Sound = new Sound();"
                   "var channel:SoundChannel;"
                   "loud.addEventListener('sampleData', function(e:SampleDataEvent):void {"
                   "    for (var i:int = 0; i < 8192; i++) e.data.writeFloat(1);"
                   "    if (channel) { channel.stop(); channel = null; }"
                   "});"
                   "channel = loud.play();"
                   "SoundMixer.stopAll();"
                   "trace('on');"),
        "RangeError: Error #2004\non\n");
    EXPECT_FALSE(mixer.HasChannelOfPlayer(player.player));
}

} // namespace
