#include "rirur/PerformanceLog.h"

#include "tools/testkit/HeapTest.h"

namespace {

class PerformanceLogTest : public HeapTest { };

TEST_F(PerformanceLogTest, EndsInTheMiddleOfASample)
{
    constexpr uint32_t kHour = 3600 * 1000;
    constexpr int kPatienceMs = 30000;
    auto* log = new PerformanceLog(kHour);
    PlatformSleep(50); // so that it has begun
    log->RequestStop();
    for (int waited = 0; log->IsRunning() && waited < kPatienceMs; waited += 10)
        PlatformSleep(10);
    ASSERT_FALSE(log->IsRunning());
    delete log;
}

} // namespace
