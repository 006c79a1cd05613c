#include "host/Projector.h"
#include "memory/PageHeap.h"
#include "tools/testkit/Fuzz.h"

#include <filesystem>
#include <fstream>
#include <unistd.h>

// Whatever lies behind a program: the movie found in it is all there.
FUZZ_TARGET(ProjectorReader)
{
    if (!PageHeap::Get() && !PageHeap::Create())
        return;
    static const std::filesystem::path s_program
        = std::filesystem::temp_directory_path() / ("projector_fuzz_" + std::to_string(getpid()));
    std::ofstream(s_program, std::ios::binary).write(reinterpret_cast<const char*>(data), std::streamsize(size));
    ProjectorReader reader;
    if (reader.Open(s_program.u16string().c_str())) {
        uint8_t part[1000];
        size_t length = 0;
        while (const int count = reader.Read(part, sizeof part))
            length += size_t(count);
        if (!reader.IsComplete() || length != size_t(reader.Length()) || length > size)
            __builtin_trap();
    }
    std::filesystem::remove(s_program);
}
