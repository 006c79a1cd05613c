/*
 * Tests the writer by reading its files back, and the reader with whole and with damaged ones.
 * WrittenFile makes tracks and samples in memory and fills each sample with its running number, so
 * a wrong offset or size shows up as a wrong byte. The bytes are then read with CheckMp4 or
 * RootBox, in some tests after single writes or with a full disk. Released buffers and blocks in
 * use are counted. Random data comes from fixed seeds, so each run does the same.
 */
#include "f4v/F4VTestFile.h"
#include "f4v/Mp4Checker.h"
#include "f4v/RootBox.h"

#include <gtest/gtest.h>
#include <random>
#include <typeinfo>

using namespace orvx::f4v;

static constexpr uint32_t kVideo = FourCC("vide"), kAudio = FourCC("soun");

// Counts what is still in use.
class CountingAllocator : public OrvxF4VAllocator {
public:
    void* Alloc(size_t size) override { return inUse++, malloc(size); }
    void Free(void* block) override
    {
        inUse--;
        free(block);
    }
    int inUse = 0;
};

// Writes into a file in memory; each sample's bytes are its number.
class WrittenFile {
public:
    explicit WrittenFile(uint32_t movieTimescale = 1000, bool isFragmented = false)
    {
        const OrvxF4VDate now(2024, 2, 29, 12, 30, 59);
        writer = Writer::Create(file, { isFragmented, 0, now, now, {}, 1, 1, movieTimescale }, &allocator);
    }

    TrackHandle Add(uint32_t handler, uint32_t timescale = 1000, uint32_t maxSamples = 1000, uint32_t options = 0)
    {
        const OrvxF4VDate now(2024, 2, 29, 12, 30, 59);
        const OrvxF4VTrackInfo info(
            handler, "eng", 5, {}, 320, 180, 0, timescale, now, now, OrvxF4VTrackInfo::kEnabled, options);
        // Asks for room for 2 descriptions with 100 bytes of data each and for 5 edits. The name's
        // length of 5 includes its zero.
        TrackHandle track = writer.AddTrack(info, { 16, 2, 5, 100 }, maxSamples, "Name");
        Describe(track, handler);
        return track;
    }

    SampleDescriptionHandle Describe(TrackHandle track, uint32_t handler)
    {
        const uint8_t data[] = { 0, 0, 0, 8, 'a', 'v', 'c', 'C' };
        VideoSampleDescriptor video(FourCC("H264"), handler);
        video.width = 320;
        video.height = 180;
        AudioSampleDescriptor audio(FourCC("mp4a"), handler);
        audio.sampleRate = 44100;
        audio.channels = 2;
        const SampleDescriptor& description = handler == kVideo ? static_cast<const SampleDescriptor&>(video)
                                                                : static_cast<const SampleDescriptor&>(audio);
        return writer.AddSampleDescription(track, description, Buffer(data), sizeof(data));
    }

    OrvxF4VBuffer Buffer(const void* data)
    {
        // Without captures the lambda converts to a plain function pointer, so the counter's
        // address travels as the user value. It points into this object, which must stay where it
        // is.
        const auto release = [](uintptr_t user, const void*) { ++*reinterpret_cast<int*>(user); };
        return { data, reinterpret_cast<uintptr_t>(&released), release };
    }

    // 0, or the code of the failure.
    int Put(TrackHandle track, uint32_t handler, int64_t time, uint32_t size = 10, int32_t offset = 0,
        uint32_t kind = OrvxF4VSampleInfo::kSync, uint32_t timescale = 1000)
    {
        // The number goes up for refused samples and gaps too; as a byte it wraps after 255.
        const std::vector<uint8_t> data(size, uint8_t(++sampleNumber));
        try {
            writer.WriteSample(track, Buffer(data.data()), { handler, size, time, timescale, offset, kind });
            return 0;
        } catch (const std::exception&) {
            return ExceptionToCode();
        }
    }

    Mp4File Check() const { return CheckMp4(file.bytes); }

    F4VTestFile file;
    CountingAllocator allocator;
    // Declared after the file and the allocator, so it is destroyed before them; closing still
    // needs both.
    Writer writer;
    int released = 0;
    int sampleNumber = 0;
};

TEST(F4VWriter, FilesHoldWhatWasPutIn)
{
    WrittenFile recording;
    TrackHandle video = recording.Add(kVideo);
    TrackHandle audio = recording.Add(kAudio, 44100);
    struct Put {
        TrackHandle track;
        int64_t time;
        uint32_t size;
        int32_t offset;
        bool isSync;
        uint8_t content;
    };
    std::vector<Put> puts;
    std::mt19937 random(7);
    int64_t time = 0;
    for (int i = 0; i < 600; i++) {
        const bool isVideo = random() % 3 == 0;
        // Video offsets are -40, 0 or 40. The content is i + 1 because Put counts in step with i.
        const Put put { isVideo ? video : audio, time, 1 + uint32_t(random() % 50),
            isVideo ? int32_t(random() % 3) * 40 - 40 : 0, !isVideo || random() % 10 == 0, uint8_t(i + 1) };
        ASSERT_EQ(recording.Put(put.track, isVideo ? kVideo : kAudio, put.time, put.size, put.offset, put.isSync), 0);
        puts.push_back(put);
        time += random() % 4 * 10;
        if (random() % 50 == 0) {
            recording.writer.Flush();
            const std::vector<uint8_t> once = recording.file.bytes;
            EXPECT_EQ(recording.Check().fault, "");
            recording.writer.Flush();
            // A second Flush with nothing new must not change a byte.
            EXPECT_EQ(recording.file.bytes, once);
        }
    }
    recording.writer.Close();
    EXPECT_FALSE(recording.file.isOpen);
    // 600 samples and 2 descriptions.
    EXPECT_EQ(recording.released, 602);

    const Mp4File file = recording.Check();
    ASSERT_EQ(file.fault, "");
    ASSERT_EQ(file.tracks.size(), 2u);
    EXPECT_EQ(file.tracks[0].codec, "avc1");
    EXPECT_EQ(file.tracks[1].codec, "mp4a");
    size_t next[2] = {};
    for (const Put& put : puts) {
        const bool isAudio = put.track == audio;
        const CheckedTrack& track = file.tracks[isAudio];
        ASSERT_LT(next[isAudio], track.samples.size());
        const CheckedTrack::Sample& sample = track.samples[next[isAudio]++];
        EXPECT_EQ(sample.size, put.size);
        EXPECT_EQ(sample.compositionOffset, put.offset);
        EXPECT_EQ(sample.isSync, put.isSync);
        EXPECT_EQ(recording.file.bytes[sample.offset], put.content);
        EXPECT_EQ(recording.file.bytes[sample.offset + sample.size - 1], put.content);
        // Whatever came before the first sample is an edit, not media.
        const uint64_t start = track.edits.size() > 1 ? track.edits[1].duration : 0;
        // With an empty edit of 20, a sample put at 50 has a media time of 0.03 seconds. Edits
        // last whole milliseconds here while sound counts 44100ths of a second, hence a tolerance
        // of slightly more than a millisecond.
        EXPECT_NEAR(double(sample.mediaTime) / track.timescale, (put.time - double(start)) / 1000, 0.0011);
    }

    // Drops the last reference, which destroys the engine; only then must nothing be in use. The
    // track handles are void from here on.
    recording.writer = {};
    EXPECT_EQ(recording.allocator.inUse, 0);
}

TEST(F4VWriter, FragmentsHoldWhatWasPutIn)
{
    WrittenFile recording(1000, true);
    TrackHandle tracks[] = { recording.Add(kVideo), recording.Add(kAudio, 44100) };
    struct Put {
        int64_t time;
        uint32_t size;
        bool isSync;
        uint8_t content;
    };
    std::vector<Put> puts[2];
    std::mt19937 random(3);
    for (int i = 0; i < 300; i++) {
        const bool isAudio = random() % 3 > 0;
        const Put put { i * 10, 1 + uint32_t(random() % 50), isAudio || random() % 10 == 0, uint8_t(i + 1) };
        ASSERT_EQ(recording.Put(tracks[isAudio], isAudio ? kAudio : kVideo, put.time, put.size, 0, put.isSync), 0);
        puts[isAudio].push_back(put);
        if (random() % 40 == 0)
            recording.writer.Flush();
    }
    recording.writer.Close();
    {
        // The root box takes memory from the counted allocator, so this block ends its life before
        // the count is checked.
        impl::OrvxF4VStream stream(recording.file);
        impl::RootBox root(stream, &recording.allocator);
        std::vector<impl::TrunBox::Sample> found[2];
        uint32_t last = 0;
        for (size_t i = 0; const impl::Box* const box = root.GetChild(i); i++) {
            const auto* const fragment = dynamic_cast<const impl::MoofBox*>(box);
            for (uint32_t id = 1; fragment && id <= 2; id++) {
                const impl::TrafBox* const part = fragment->FindTrack(id);
                for (size_t child = 0; part && child < part->Children().size(); child++) {
                    if (const auto* const run = dynamic_cast<const impl::TrunBox*>(part->Children()[child].get()))
                        found[id - 1].insert(found[id - 1].end(), run->samples.begin(), run->samples.end());
                }
            }
            last = box->Type();
        }
        EXPECT_EQ(last, FourCC("mfra"));
        for (const int track : { 0, 1 }) {
            ASSERT_EQ(found[track].size(), puts[track].size());
            const double timescale = track ? 44100 : 1000;
            for (size_t i = 0; i < puts[track].size(); i++) {
                const impl::TrunBox::Sample& sample = found[track][i];
                const Put& put = puts[track][i];
                // Fragment times count from the track's own first sample: when that was put at 30,
                // a sample put at 50 has to be at 20 milliseconds.
                EXPECT_NEAR(double(sample.time) / timescale, double(put.time - puts[track][0].time) / 1000, 0.001);
                EXPECT_EQ(sample.size, put.size);
                EXPECT_EQ(sample.flags == impl::TrunBox::kSync, put.isSync);
                EXPECT_EQ(recording.file.bytes[sample.offset], put.content);
                EXPECT_EQ(recording.file.bytes[sample.offset + sample.size - 1], put.content);
            }
        }
    }
    recording.writer = {};
    EXPECT_EQ(recording.allocator.inUse, 0);
}

TEST(F4VWriter, GapsBecomeEdits)
{
    WrittenFile recording;
    TrackHandle track = recording.Add(kVideo);
    const auto gap = [&](int64_t time) { return recording.Put(track, kVideo, time, 0, 0, OrvxF4VSampleInfo::kGap); };
    EXPECT_EQ(gap(100), 0); // before the first sample: nothing
    for (int64_t time = 500; time <= 4000; time += 500)
        recording.Put(track, kVideo, time);
    recording.writer.Flush();
    // An edit is a duration and a media time, where -1 stands for no media. The samples run from
    // 500 to 4000, and the last one, with no successor, lasts 1 unit: 3500 + 1.
    EXPECT_EQ(
        recording.Check().tracks[0].edits, (std::vector<CheckedTrack::Edit> { { 0, 0 }, { 500, -1 }, { 3501, 0 } }));

    EXPECT_EQ(gap(4400), 0);
    EXPECT_EQ(gap(4500), 0); // it is open already
    recording.writer.Flush();
    EXPECT_EQ(recording.Check().fault, "");
    recording.Put(track, kVideo, 6400);
    recording.writer.Close();

    const Mp4File file = recording.Check();
    EXPECT_EQ(file.fault, "");
    // Media from 500 to 4400 lasts 3900, the gap up to 6400 lasts 2000 and the last sample 1,
    // which with the first 500 makes 6401. Gaps take no media time, so the last sample's is 3900.
    // The five entries are as many as Add asks room for.
    EXPECT_EQ(file.duration, 6401u);
    EXPECT_EQ(file.tracks[0].edits,
        (std::vector<CheckedTrack::Edit> { { 0, 0 }, { 500, -1 }, { 3900, 0 }, { 2000, -1 }, { 1, 3900 } }));
    EXPECT_EQ(file.tracks[0].mediaDuration, 3901u);
}

TEST(F4VWriter, RefusesWhatDoesNotFit)
{
    WrittenFile recording;
    TrackHandle track = recording.Add(kVideo, 1000, 3);
    EXPECT_EQ(recording.Put(track, kAudio, 0), kWrongHandler);
    EXPECT_EQ(recording.Put(track, kVideo, 0, 0), kEmptySample);
    EXPECT_EQ(recording.Put(track, kVideo, 0, 1, 0, 1, 0), kNoTimescale);
    EXPECT_EQ(recording.Put(track, kVideo, -1), kTimeRunsBack);
    EXPECT_EQ(recording.Put(track, kVideo, 10), 0);
    EXPECT_EQ(recording.Put(track, kVideo, 9), kTimeRunsBack);
    EXPECT_EQ(recording.Put(track, kVideo, 10), 0);
    // The step from 10 is 2^32 + 1, more than the 32 bits that a sample's duration has in the
    // file.
    EXPECT_EQ(recording.Put(track, kVideo, 11 + (1ll << 32)), kTimeStepTooLarge);
    // AddTrack's failures don't go through Classified, so the writer stays usable and the next
    // sample still goes in.
    EXPECT_THROW(recording.Add(kAudio), Exception); // too late
    EXPECT_EQ(recording.Put(track, kVideo, 20), 0);
    EXPECT_EQ(recording.Put(track, kVideo, 30), kSampleTableFull);
    // WriteSample reports an unusable writer with this code, not with kUnusable.
    EXPECT_EQ(recording.Put(track, kVideo, 40), kInvalidArgument); // not usable any more
    // 11 calls of Put and the description from the first Add; the second Add fails before it hands
    // over a buffer.
    EXPECT_EQ(recording.released, 12);

    recording.writer.Close();
    EXPECT_EQ(recording.Check().fault, "");
    EXPECT_EQ(recording.Check().tracks[0].samples.size(), 3u);
}

TEST(F4VWriter, FullDisksAndCrashesLeaveTheFileWhole)
{
    WrittenFile recording;
    TrackHandle track = recording.Add(kVideo);
    for (int i = 0; i < 5; i++)
        recording.Put(track, kVideo, i * 40 + i % 2);
    recording.writer.Flush();
    for (int i = 5; i < 10; i++)
        recording.Put(track, kVideo, i * 40 + i % 2);

    // As it is left when the program is killed.
    EXPECT_EQ(recording.Check().fault, "");
    // The five samples put since the Flush are not in the tables yet.
    EXPECT_EQ(recording.Check().tracks[0].samples.size(), 5u);

    // A sample of 10 bytes doesn't fit into 5. The failed write grows the file to its limit, so
    // Close can then only write over bytes that are there. It still has to save the five samples
    // put since the Flush.
    recording.file.room = recording.file.bytes.size() + 5;
    EXPECT_EQ(recording.Put(track, kVideo, 400), kOtherFailure);
    recording.writer.Close();
    EXPECT_EQ(recording.Check().fault, "");
    EXPECT_EQ(recording.Check().tracks[0].samples.size(), 10u);
}

// However long they get, a program that is killed in the middle leaves one set of tables, whole.
TEST(F4VWriter, TablesGrowWithTheFile)
{
    constexpr int kSamples = 4000, kFirstRoom = 1024;
    WrittenFile recording;
    const TrackHandle video = recording.Add(kVideo, 1000, kSamples, OrvxF4VTrackInfo::kWithDependencies);
    const TrackHandle audio = recording.Add(kAudio, 1000, 100 * kSamples);
    recording.Put(audio, kAudio, 0);
    // Room for maxSamples can't have been reserved at once: 400000 sound samples at 4 bytes each
    // would already take 1600000 bytes.
    EXPECT_LT(recording.file.bytes.size(), 100000u);
    int checks = 0;
    for (int i = 0; i < kSamples; i++) {
        // True at 1024, 2048 and 3072, where the next sample may need larger tables. The Flush
        // puts exactly i samples into the file's tables, a known state to compare with.
        const bool mayGrow = i > 0 && i % kFirstRoom == 0;
        if (mayGrow) {
            recording.writer.Flush();
            // Runs after each write that the Put below makes; all but the new sample must be
            // readable each time. A failed ASSERT leaves only this function, not the test. The
            // hook refers to i, so it is removed before the loop goes on.
            recording.file.afterWrite = [&] {
                checks++;
                const Mp4File file = recording.Check();
                ASSERT_EQ(file.fault, "") << "sample " << i << ", write " << checks;
                ASSERT_EQ(file.tracks[0].samples.size(), size_t(i));
            };
        }
        ASSERT_EQ(recording.Put(video, kVideo, i * 10, 10, i % 3), 0);
        recording.file.afterWrite = nullptr;
    }
    // Without this the test would pass even if the hook never ran.
    EXPECT_GT(checks, 100);
    EXPECT_EQ(recording.Put(video, kVideo, kSamples * 10), kSampleTableFull);
    recording.writer.Close();

    const Mp4File file = recording.Check();
    ASSERT_EQ(file.fault, "");
    ASSERT_EQ(file.tracks[0].samples.size(), size_t(kSamples));
    for (int i = 0; i < kSamples; i++) {
        const CheckedTrack::Sample& sample = file.tracks[0].samples[size_t(i)];
        // The sound sample took number 1, so video sample i has i + 2.
        ASSERT_EQ(recording.file.bytes[sample.offset], uint8_t(i + 2)) << i;
        ASSERT_EQ(sample.compositionOffset, i % 3) << i;
        ASSERT_EQ(sample.mediaTime, uint64_t(i) * 10) << i;
    }
}

TEST(F4VWriter, NoRoomForLargerTablesLeavesTheOldOnes)
{
    for (const size_t left : { 0, 20, 1000, 100000, 200000 }) {
        WrittenFile recording;
        const TrackHandle track = recording.Add(kVideo, 1000, 100000);
        int samples = 0;
        while (samples < 2048)
            ASSERT_EQ(recording.Put(track, kVideo, samples++), 0);
        recording.file.room = recording.file.bytes.size() + left;
        // The disk ends this loop, not the track's limit of 100000 samples, which at 10 bytes each
        // need far more than the 200000 bytes left at most. Afterwards samples is the number that
        // were accepted, and the closed file must hold just as many.
        while (recording.Put(track, kVideo, samples) == 0)
            samples++;
        recording.writer.Close();
        const Mp4File file = recording.Check();
        ASSERT_EQ(file.fault, "") << left;
        EXPECT_EQ(file.tracks[0].samples.size(), size_t(samples)) << left;
    }
}

TEST(F4VWriter, DescriptionsFillTheirRoom)
{
    WrittenFile recording;
    // Add asks for room for two descriptions with 100 bytes of data each. These have 8, so a third
    // fits as well and a fourth does not.
    TrackHandle track = recording.Add(kVideo);
    const SampleDescriptionHandle second = recording.Describe(track, kVideo);
    EXPECT_EQ(second->index, 2u);
    recording.Put(track, kVideo, 0);
    EXPECT_EQ(recording.Describe(track, kVideo)->index, 3u); // small ones leave room for more
    EXPECT_THROW(recording.Describe(track, kVideo), Exception);
    // The refused fourth leaves the third selected and the writer usable.
    recording.Put(track, kVideo, 10);
    recording.writer.SelectSampleDescription(track, second);
    recording.Put(track, kVideo, 20);
    recording.writer.Close();
    EXPECT_EQ(recording.Check().fault, "");

    impl::OrvxF4VStream stream(recording.file);
    impl::RootBox root(stream, nullptr);
    const auto* runs = root.Tracks().at(0)->Samples()->Find<impl::StscBox>(FourCC("stsc"));
    // FindChunk takes a sample's number, from 1. A chunk has one description in the file, so each
    // change starts a new chunk: the samples were put with the second, the third and again the
    // second.
    EXPECT_EQ(runs->FindChunk(1).descriptionIndex, 2u);
    EXPECT_EQ(runs->FindChunk(2).descriptionIndex, 3u);
    EXPECT_EQ(runs->FindChunk(3).descriptionIndex, 2u);
}

// Each box that is written is read as more than a box.
static void ExpectOwnClass(const impl::Box& box)
{
    const uint32_t type = box.Type();
    // typeid looks at the object behind the reference, so a box that the reader keeps as a plain
    // Box fails here. Only mfra may be one.
    EXPECT_TRUE(typeid(box) != typeid(impl::Box) || type == FourCC("mfra"))
        << char(type >> 24) << char(type >> 16) << char(type >> 8) << char(type);
    for (const auto& child : box.Children())
        ExpectOwnClass(*child);
}

TEST(F4VReader, KnowsAllBoxes)
{
    for (const bool isFragmented : { false, true }) {
        WrittenFile recording(1000, isFragmented);
        const TrackHandle track = recording.Add(kVideo, 1000, 1000, OrvxF4VTrackInfo::kWithDependencies);
        recording.Add(kAudio);
        for (int i = 0; i < 5; i++)
            recording.Put(track, kVideo, i * 40, 10, -40);
        recording.writer.Close();
        impl::OrvxF4VStream stream(recording.file);
        impl::RootBox root(stream, nullptr);
        for (size_t i = 0; const impl::Box* box = root.GetChild(i); i++)
            ExpectOwnClass(*box);
    }
}

TEST(F4VReader, ReadsTheWritersFiles)
{
    WrittenFile recording;
    TrackHandle track = recording.Add(kVideo, 1000, 1000, OrvxF4VTrackInfo::kWithDependencies);
    recording.Add(kAudio);
    recording.Put(track, kVideo, 0, 10, -40);
    recording.Put(track, kVideo, 40, 20, 0, OrvxF4VSampleInfo::kOrdinary);
    recording.Put(track, kVideo, 80, 30);
    recording.writer.Close();

    impl::OrvxF4VStream stream(recording.file);
    impl::RootBox root(stream, nullptr);
    ASSERT_EQ(root.Tracks().size(), 2u);
    EXPECT_EQ(root.GetChild(2)->Type(), FourCC("mdat"));
    EXPECT_EQ(root.GetChild(3), nullptr);

    const impl::TrakBox& video = *root.Tracks()[0];
    EXPECT_EQ(video.Header()->creation, OrvxF4VDate(2024, 2, 29, 12, 30, 59));
    EXPECT_EQ(video.Header()->width, 320);
    // Three letters of 5 bits, each less 0x60: e is 5, n is 14 and g is 7, so 5 << 10 | 14 << 5 |
    // 7.
    EXPECT_EQ(video.MediaHeader()->language, 0x15C7);
    // The last sample starts at 80 and lasts 1 unit.
    EXPECT_EQ(video.MediaHeader()->duration, 81u);
    EXPECT_EQ(std::string(video.Handler()->name.begin(), video.Handler()->name.end()), std::string("Name", 5));
    const auto* description = dynamic_cast<const VideoSampleDescriptor*>(video.Descriptions()->Description(1));
    ASSERT_TRUE(description);
    EXPECT_EQ(description->height, 180u);
    EXPECT_EQ(description->data.size(), 8u);
    const auto* sound = dynamic_cast<const AudioSampleDescriptor*>(root.Tracks()[1]->Descriptions()->Description(1));
    ASSERT_TRUE(sound);
    EXPECT_EQ(sound->sampleRate, 44100);

    const impl::StblBox& samples = *video.Samples();
    EXPECT_EQ(samples.Find<impl::StszBox>(FourCC("stsz"))->SampleSize(2), 20u);
    EXPECT_EQ(samples.Find<impl::StszBox>(FourCC("stsz"))->SampleSize(4), 0u);
    // Sample 2 is ordinary, so the search from it ends at 3.
    EXPECT_EQ(samples.Find<impl::StssBox>(FourCC("stss"))->SyncSampleFrom(2), 3u);
    EXPECT_EQ(samples.Find<impl::CttsBox>(FourCC("ctts"))->runs[0].offset, -40);
    EXPECT_EQ(samples.Find<impl::SdtpBox>(FourCC("sdtp"))->dependencies.size(), 3u);
    // The three samples share a chunk. The third begins behind the first two, 10 + 20 bytes in,
    // and is filled with 3.
    const auto chunk = samples.Find<impl::StscBox>(FourCC("stsc"))->FindChunk(3);
    const uint64_t offset = samples.Find<impl::ChunkOffsetBox>(FourCC("co64"))->ChunkOffset(chunk.number);
    EXPECT_EQ(recording.file.bytes[offset + 10 + 20], 3);
}

// Returns 0 when all boxes can be read, otherwise the failure's code. Other exceptions are not
// caught and fail the test. No warning callback is set, so warnings don't stop the reading.
static int ReadAll(const std::vector<uint8_t>& bytes)
{
    F4VTestFile file;
    file.bytes = bytes;
    impl::OrvxF4VStream stream(file);
    impl::RootBox root(stream, nullptr);
    try {
        for (size_t i = 0; root.GetChild(i); i++) { }
        return 0;
    } catch (const Exception& failure) {
        return failure.Code();
    }
}

TEST(F4VReader, DamagedFilesEndInAnError)
{
    // Sizes include the header of 8 bytes. A size of 1 says that one of 64 bits follows, which is
    // 0 in the fourth case. Media may run past the end of the file, a 'free' box may not. The last
    // two tables both lack their entries, but a count of 1 fails for the missing bytes and one of
    // 4278190081 for its height.
    const struct {
        const char* what;
        std::vector<uint8_t> bytes;
        int code;
    } cases[] = {
        { "nothing", {}, 0 },
        { "a piece of a header", { 0, 0, 0, 8, 'f' }, 0 },
        { "a box smaller than its header", { 0, 0, 0, 4, 'f', 'r', 'e', 'e' }, kBoxTooShort },
        { "no size behind a large one", { 0, 0, 0, 1, 'f', 'r', 'e', 'e', 0, 0, 0, 0, 0, 0, 0, 0 }, kBoxTooShort },
        { "a box beyond the end", { 0, 0, 0, 9, 'f', 'r', 'e', 'e' }, kBoxTooShort },
        { "media beyond the end", { 0, 0, 0, 9, 'm', 'd', 'a', 't' }, 0 },
        { "a movie without tracks", { 0, 0, 0, 8, 'm', 'o', 'o', 'v' }, kMissingChildren },
        { "no version", { 0, 0, 0, 8, 's', 't', 's', 's' }, kNoVersion },
        { "a table without entries", { 0, 0, 0, 16, 's', 't', 's', 's', 0, 0, 0, 0, 0, 0, 0, 1 }, kBoxTooShort },
        { "a table without end", { 0, 0, 0, 16, 's', 't', 's', 's', 0, 0, 0, 0, 255, 0, 0, 1 }, kTooManySamples },
    };
    for (const auto& c : cases)
        EXPECT_EQ(ReadAll(c.bytes), c.code) << c.what;

    std::vector<uint8_t> nested;
    // Each box holds all that follow it, so the sizes fall by 8 from 800, which is 3 and 32 in the
    // two low bytes, down to 8. They fit exactly, and still the reading has to end in an error.
    for (int depth = 100; depth > 0; depth--)
        nested.insert(nested.end(), { 0, 0, uint8_t(depth * 8 >> 8), uint8_t(depth * 8), 't', 'r', 'e', 'f' });
    EXPECT_EQ(ReadAll(nested), kBoxTooShort);
}

TEST(F4VReader, AnyByteMayBeWrong)
{
    WrittenFile recording;
    TrackHandle track = recording.Add(kVideo, 1000, 4, OrvxF4VTrackInfo::kWithDependencies);
    for (int i = 0; i < 4; i++)
        recording.Put(track, kVideo, i * i);
    recording.writer.Close();
    std::mt19937 random(3);
    int failures = 0;
    // Each byte gets four tries, as i / 4 stays the same for four rounds. A try may hit the old
    // value or a byte of media, so not all need to fail. Reading may end well or with an
    // Exception, but in no other way.
    for (size_t i = 0; i < 4 * recording.file.bytes.size(); i++) {
        std::vector<uint8_t> bytes = recording.file.bytes;
        bytes[i / 4] = uint8_t(random());
        failures += ReadAll(bytes) != 0;
    }
    EXPECT_GT(failures, 100);
}

TEST(F4VDate, SecondsAndDatesAgree)
{
    // Seconds count from the start of 1904, a leap year, hence the 366 days. From there to 1970 it
    // is 2082844800 seconds. The two first days of March follow a February of 29 days in 2000 and
    // one of 28 in 2100.
    const struct {
        OrvxF4VDate date;
        uint64_t seconds;
    } cases[] = {
        { { 1904, 1, 1, 0, 0, 0 }, 0 },
        { { 1904, 12, 31, 23, 59, 59 }, 366 * 86400 - 1 },
        { { 1970, 1, 1, 0, 0, 0 }, 2082844800 },
        { { 2000, 3, 1, 0, 0, 0 }, 2082844800ull + 951868800 },
        { { 2100, 3, 1, 0, 0, 0 }, 2082844800ull + 4107542400 },
    };
    for (const auto& c : cases) {
        EXPECT_EQ(impl::DateToSeconds(c.date), c.seconds);
        EXPECT_EQ(impl::SecondsToDate(c.seconds), c.date);
    }
    // 200000 days reach into the year 2451. The 5 seconds show that the time of day is kept.
    for (uint64_t day = 0; day < 200000; day++)
        ASSERT_EQ(impl::DateToSeconds(impl::SecondsToDate(day * 86400 + 5)), day * 86400 + 5);
    // So many seconds lie far beyond the years that the field can hold, and the year stops at its
    // maximum.
    EXPECT_EQ(impl::SecondsToDate(UINT64_MAX).year, UINT16_MAX);
    EXPECT_THROW(OrvxF4VDate(1903, 12, 31, 0, 0, 0), Exception);
}

TEST(F4VTime, ConvertsWithoutOverflow)
{
    EXPECT_EQ(ConvertF4VTime(1500, 1000, 44100), 66150u);
    EXPECT_EQ(ConvertF4VTime(1, 4, 2), 0u); // halves go down
    EXPECT_EQ(ConvertF4VTime(3, 4, 2), 1u);
    // The product, 2^62 * 500, needs more than 64 bits.
    EXPECT_EQ(ConvertF4VTime(1ull << 62, 1000, 500), 1ull << 61);
}
