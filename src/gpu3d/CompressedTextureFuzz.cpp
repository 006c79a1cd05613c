#include "gpu3d/CompressedTexture.h"
#include "memory/PageHeap.h"
#include "tools/testkit/Fuzz.h"

FUZZ_TARGET(CompressedTexture)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    CompressedTexture texture({ data, size });
    texture.Decode();
}
