#include "memory/PageHeap.h"
#include "rtmp/local/LocalMessage.h"
#include "tools/testkit/Fuzz.h"

#include <cstdlib>

// What another program says about itself, up to the arguments.
FUZZ_TARGET(LocalMessage)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    LocalMessageHeader header;
    if (ParseLocalHeader(data, uint32_t(size), header) && (header.length > size || header.sandboxType > 3))
        abort();
}
