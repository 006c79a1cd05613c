#include "clipboard.h"
#include "platform/desktop/Display.h"
#include "tools/testkit/VirtualScreen.h"
#include "winbase.h"

#include <benchmark/benchmark.h>
#include <filesystem>
#include <fstream>

// 10 MB of another program's text, against a small program that does nothing else.

namespace {

class LongText {
public:
    LongText()
    {
        std::ofstream file(m_path);
        for (int i = 0; i < 200000; i++)
            file << "A line of fifty characters, as people write them.\n";
        file.close();
        Run("xclip -selection clipboard -i " + m_path + " >/dev/null");
    }
    ~LongText() { std::filesystem::remove(m_path); }

    static void Run(const std::string& command)
    {
        int status = -1;
        waitpid(Spawn({ "sh", "-c", command }), &status, 0);
        if (status != 0)
            abort();
    }

private:
    const std::string m_path = std::filesystem::temp_directory_path() / ("paste_" + std::to_string(getpid()));
    VirtualScreen m_server { "640x480" };
};

void BM_PasteLongText(benchmark::State& state)
{
    const LongText text;
    ReopenDisplayForTest();
    for (auto _ : state) {
        OpenClipboard(nullptr);
        const HANDLE block = GetClipboardData(CF_UNICODETEXT);
        if (GlobalSize(block) < 20000000)
            state.SkipWithError("the text didn't come");
        CloseClipboard();
    }
    StopDisplay();
    state.counters["goal"] = 1;
}
BENCHMARK(BM_PasteLongText)->Unit(benchmark::kMillisecond)->UseRealTime();

void PasteWithTool(benchmark::State& state)
{
    const LongText text;
    for (auto _ : state)
        LongText::Run("xclip -selection clipboard -o >/dev/null");
}
BENCHMARK(PasteWithTool)->Name("BM_PasteLongText/reference")->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
