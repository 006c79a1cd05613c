#include "media/decode/StreamThreads.h"

#include "host/runtime/PlatformThread.h"

namespace {

struct GuestsRun {
    StreamThreads::OfGuest guest;
    void (*routine)(void* data);
    void* data;
};

void RunForGuest(void* data)
{
    const std::unique_ptr<GuestsRun> run(static_cast<GuestsRun*>(data));
    run->routine(run->data);
    --*run->guest;
}

} // namespace

bool StreamThreads::Start(
    PlatformThread& thread, int most, const OfGuest& guest, void (*routine)(void* data), void* data)
{
    const int ofGuests = most / 4 * 3;
    if (RunningThreads() >= (guest ? ofGuests : most) || (guest && *guest >= ofGuests / 2))
        return false;
    if (!guest)
        return thread.Start(routine, data);
    auto run = std::make_unique<GuestsRun>(guest, routine, data);
    ++*guest;
    if (thread.Start(RunForGuest, run.get())) {
        static_cast<void>(run.release()); // the thread's
        return true;
    }
    --*guest;
    return false;
}
