// The playback thread, with a device that is a file.

#include "capture/sound/Win32AudioMixer.h"
#include "capture/sound/MixerFixture.h"
#include "player/FrameLoop.h"
#include "player/MediaHooks.h"

#include <filesystem>
#include <fstream>

namespace {

class DeviceTest : public testing::Test {
protected:
    DeviceTest()
    {
        std::filesystem::create_directories(m_home);
        std::ofstream(m_home + "/.asoundrc")
            << "pcm.!default { type file slave.pcm nowhere file \"" << m_home << "/heard.wav\" format wav }\n"
            << "pcm.nowhere { type null }\n";
        setenv("HOME", m_home.c_str(), 1);
    }
    ~DeviceTest() override
    {
        setenv("HOME", m_before.c_str(), 1);
        std::filesystem::remove_all(m_home);
    }
    std::string Heard() const
    {
        std::ifstream in(m_home + "/heard.wav", std::ios::binary);
        return std::string((std::istreambuf_iterator<char>(in)), {});
    }

private:
    const std::string m_before = getenv("HOME") ? getenv("HOME") : "";
    const std::string m_home = std::filesystem::temp_directory_path() / ("mixer" + std::to_string(getpid()));
};

TEST_F(DeviceTest, PlaysInTimeAndEndsWhileSoundsPlay)
{
    TestPlayer player;
    StereoSound sound(Noise(2 * 10000, 1));
    const std::string bytes(reinterpret_cast<const char*>(sound.record.data), size_t(sound.record.dataLength));
    {
        Win32AudioMixer mixer(player.globals);
        player.services.mixer = &mixer;
        PlayerSounds::Attach(*player.player);
        EXPECT_FALSE(mixer.IsOpen());
        SoundStart start;
        start.sound = &sound.record;
        start.priority = 8;
        auto* channel = static_cast<MixerChannel*>(player->media->StartSound(start));
        ASSERT_NE(channel, nullptr);
        while (channel->IsListed()) {
            player->frames.RunFrame(false);
            Sleep(1);
        }
        player->media->ReleaseSound(channel);
        Sleep(250); // the last buffers are still to be heard
        mixer.Shutdown();
        EXPECT_NE(Heard().find(bytes), std::string::npos);

        start.loops = 100;
        channel = static_cast<MixerChannel*>(player->media->StartSound(start));
        Sleep(250);
        PlayerSounds::Detach(*player.player);
        player->media->ReleaseSound(channel);
    }
}

} // namespace
