#include "libraries/convertix/PresentationCheck.h"
#include "memory/PageHeap.h"
#include "tools/testkit/Fuzz.h"

#include <cstdlib>
#include <unistd.h>

FUZZ_TARGET(Presentation)
{
    if (!PageHeap::Get() && !PageHeap::Create())
        return;
    char path[] = "/tmp/presentation_XXXXXX";
    const int file = mkstemp(path);
    if (file < 0 || write(file, data, size) != ssize_t(size))
        abort();
    close(file);
    CheckPresentation(path);
    unlink(path);
}
