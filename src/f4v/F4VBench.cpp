// How fast meetings are written, beside the same bytes without any order.

#include "f4v/F4VWriter.h"
#include "f4v/Mp4FileStream.h"
#include "memory/PageHeap.h"
#include "runtime/PlatformFileSystem.h"

#include <benchmark/benchmark.h>
#include <string>
#include <unistd.h>
#include <vector>

using namespace orvx::f4v;

namespace {

// 9000 pictures of 6000 bytes make 54 MB, and the sounds add about 4.6 MB.
constexpr int kSeconds = 360;
constexpr int kPicturesASecond = 25;
constexpr int kSoundsASecond = 43;
constexpr uint32_t kPictureBytes = 6000;
constexpr uint32_t kSoundBytes = 300;

struct Heap {
    Heap()
    {
        // The heap is made once and then shared by the benchmarks that follow in the process.
        if (!PageHeap::Get())
            PageHeap::Create();
    }
};

// Heap is a base because bases are constructed before members, so the page heap exists when the
// file system and the path are made.
class Target : Heap {
public:
    Target() { files.Unrestrict(PlatformFileSystem::kUnlock); }
    ~Target() { unlink(m_name.c_str()); }

    PlatformFileSystem files;
    // The process number keeps runs at the same time apart. The name must be declared before the
    // path that is made from it.
    const std::string m_name = "/tmp/f4vbench" + std::to_string(getpid());
    const ZyrelFileString path { m_name.c_str() };
    const std::vector<uint8_t> bytes = std::vector<uint8_t>(kPictureBytes, 7);
};

// One call for each sample, in the order of their times.
template <class Write> void WriteMeeting(Write write)
{
    int sounds = 0;
    for (int picture = 0; picture < kSeconds * kPicturesASecond; picture++) {
        const int64_t time = picture * 1000 / kPicturesASecond;
        // Sounds that are due go first: before the picture at 40 ms comes the sound at 23, while
        // the one at 46 waits for the next picture.
        for (; sounds * 1000 / kSoundsASecond <= time; sounds++)
            write(false, sounds * 1000 / kSoundsASecond, kSoundBytes);
        write(true, time, kPictureBytes);
    }
}

} // namespace

static void F4VRecord(benchmark::State& state)
{
    Target target;
    const OrvxF4VDate now(2024, 2, 29, 12, 30, 59);
    for (auto _ : state) {
        Mp4FileStream file(target.files, target.path);
        Writer writer = Writer::Create(file, { false, 0, now, now, {}, 1, 1, 1000 }, nullptr);
        const auto add = [&](uint32_t handler, int samplesASecond) {
            const OrvxF4VTrackInfo info(handler, "eng", 5, {}, 320, 180, 0, 1000, now, now, 1, 0);
            // The count is a quarter above what is written, 11250 for 9000 pictures.
            return writer.AddTrack(info, { 16, 2, 5, 100 }, uint32_t(kSeconds * samplesASecond * 5 / 4), "Name");
        };
        const TrackHandle video = add(FourCC("vide"), kPicturesASecond);
        const TrackHandle audio = add(FourCC("soun"), kSoundsASecond);
        writer.AddSampleDescription(video, VideoSampleDescriptor(FourCC("H264"), FourCC("vide")), {}, 0);
        writer.AddSampleDescription(audio, AudioSampleDescriptor(FourCC("mp4a"), FourCC("soun")), {}, 0);
        WriteMeeting([&](bool isVideo, int64_t time, uint32_t size) {
            const uint32_t handler = isVideo ? FourCC("vide") : FourCC("soun");
            writer.WriteSample(isVideo ? video : audio, { target.bytes.data() }, { handler, size, time, 1000, 0, 1 });
        });
        // Closing is inside the loop, so finishing the file is part of the measured time.
        writer.Close();
    }
    state.counters["goal"] = 0.8;
}
// Real time also counts the waiting for the disk, which processor time would leave out.
BENCHMARK(F4VRecord)->Unit(benchmark::kMillisecond)->UseRealTime();

static void F4VRecordReference(benchmark::State& state)
{
    Target target;
    for (auto _ : state) {
        const std::unique_ptr<OutputStream> file(
            target.files.OpenWrite(target.path, PlatformFileSystem::kCreate, false));
        // The same sizes in the same order as above, with kind and time ignored, so the difference
        // is the cost of the format.
        WriteMeeting([&](bool, int64_t, uint32_t size) { file->Write(target.bytes.data(), size); });
    }
}
BENCHMARK(F4VRecordReference)->Name("F4VRecord/reference")->Unit(benchmark::kMillisecond)->UseRealTime();
