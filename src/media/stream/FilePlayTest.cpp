// Files that scripts play, from the first byte to the picture and the samples.

#include "capture/sound/MixerFixture.h"
#include "display/SObject.h"
#include "media/PlayerMedia.h"
#include "media/TestMedia.h"
#include "media/stream/NetStream.h"
#include "media/stream/NetStreams.h"
#include "raster/BitmapImage.h"
#include "rtmp/NetConnections.h"
#include "slvm1/ScriptedPlayer.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

namespace {

class FilePlay : public testing::Test {
protected:
    FilePlay()
        : mixer(player.globals)
    {
        player.services.mixer = &mixer;
        PlayerSounds::Attach(new PlayerMedia(*player.player));
        NetConnections::Attach(*player.player);
        NetStreams::Attach(*player.player);
        std::filesystem::create_directories(Folder());
    }
    ~FilePlay() override
    {
        NetStreams::Detach(*player.player);
        NetConnections::Detach(*player.player);
        PlayerSounds::Detach(*player.player);
        std::filesystem::remove_all(Folder());
    }

    static std::string Folder() { return testing::TempDir() + "fileplay"; }
    static void Write(const std::string& name, const Bytes& bytes)
    {
        std::ofstream(Folder() + "/" + name, std::ios::binary)
            .write(reinterpret_cast<const char*>(bytes.data()), long(bytes.size()));
    }

    // A movie with a Video "v" and a stream "ns" that traces its statuses.
    void Start(const std::string& script, int swfVersion = 8)
    {
        MovieMaker movie(swfVersion);
        const int video = movie.Character(60, TagWriter().U16(0).U16(64).U16(48).U8(0).U8(0).bytes);
        movie.Place(video, 1, 0, 0, "v");
        movie.Actions(ScriptedPlayer::Compile("nc = new NetConnection(); nc.connect(null); ns = new NetStream(nc);"
                                              "ns.onStatus = function (info) { trace(info.code); };"
                                              "v.attachVideo(ns);"
                + script,
            swfVersion));
        movie.ShowFrame();
        ScriptPlayer* const root = player->OpenLayer(0);
        root->url = ("file://" + Folder() + "/movie.swf").c_str();
        TestPlayer::Push(root, movie.Finish());
        root->SetDataComplete(true, 0);
        player.RunFrames(1);
    }

    // Time passes with the sound that is played. False when it took too long.
    template <class Test> bool PlayUntil(Test test, int buffers = 400)
    {
        for (int i = 0; i < buffers && !test(); i++) {
            const std::vector<int16_t> mixed = mixer.Mix(1);
            heard.insert(heard.end(), mixed.begin(), mixed.end());
            player->RunFrame(true, false);
            traces += player.TakeTraces();
            PlatformSleep(5);
        }
        return test();
    }
    bool PlayUntilTraced(const std::string& text)
    {
        return PlayUntil([&] { return traces.find(text) != std::string::npos; });
    }

    SObject* VideoNode() { return player->RootMovie()->node->firstChild; }
    int Brightness()
    {
        BitmapImage image;
        VideoHooks* const source = VideoNode()->props->videoSource;
        return source && source->UpdateBitmap(&image) ? int(image.GetPixel(30, 20) & 255) : -1;
    }
    NetStream& Stream() { return *VideoNode()->props->videoStream; }

    ScriptedPlayer player;
    TestMixer mixer;
    std::vector<int16_t> heard;
    std::string traces;
};

// Two seconds: the picture gets brighter and the sound louder with each tenth.
Bytes MakeFlv(int keyEvery = 10)
{
    TestPictures pictures;
    FlvMaker flv;
    flv.Event(0, "onMetaData", 7);
    for (int i = 0; i < 20; i++) {
        const bool isKey = i % keyEvery == 0;
        const Bytes picture = pictures.Encode(40 + 10 * i, isKey);
        if (i == 0)
            flv.PictureConfig(0, pictures.Config());
        flv.Picture(uint32_t(i * 100), picture, isKey);
        flv.Tag(8, uint32_t(i * 100), PlainSound(4410, 1000 + 100 * i));
        if (i == 10)
            flv.Event(1000, "onCuePoint", 10);
    }
    return flv.bytes;
}

} // namespace

TEST_F(FilePlay, PicturesFollowTheSound)
{
    Write("film.flv", MakeFlv());
    Start("ns.onMetaData = function (m) { trace('meta ' + m.n); };"
          "ns.onCuePoint = function (m) { trace('cue ' + m.n + ' ' + Math.floor(this.time)); };"
          "ns.play('film.flv');");
    int worst = 0;
    EXPECT_TRUE(PlayUntil([&] {
        const int shown = Brightness();
        if (shown > 0 && Stream().Playback().Position() > 200) {
            // Of 16 to 235 the pixels make 0 to 255.
            const int expected = int((40 + 10 * (Stream().Playback().Position() / 100) - 16) * 255 / 219);
            worst = std::max(worst, std::abs(shown - expected));
        }
        return traces.find("Play.Stop") != std::string::npos;
    }));
    EXPECT_EQ(traces,
        "NetStream.Play.Start\nmeta 7\nNetStream.Buffer.Full\nNetStream.Buffer.Flush\ncue 10 1\n"
        "NetStream.Buffer.Flush\nNetStream.Play.Stop\n");
    EXPECT_LE(worst, 15); // one picture

    const auto begin = std::find(heard.begin(), heard.end(), 1000);
    ASSERT_GT(heard.end() - begin, 4410 * 2 * 20);
    for (int i = 0; i < 20; i++)
        EXPECT_EQ(begin[4410 * 2 * i + 100], 1000 + 100 * i);
    EXPECT_EQ(Stream().VideoWidth(), 64);
    EXPECT_NEAR(Brightness(), (230 - 16) * 255 / 219, 3); // the last picture stays
}
