/*
 * Feeds arbitrary bytes to the reader as if they were a film, going through the top-level boxes
 * until none is left and then looking up the chunks of a few samples.
 */
#include "f4v/F4VTestFile.h"
#include "f4v/RootBox.h"
#include "tools/testkit/Fuzz.h"

using namespace orvx::f4v;
using namespace orvx::f4v::impl;

FUZZ_TARGET(Mp4File)
{
    F4VTestFile file;
    file.bytes.assign(data, data + size);
    OrvxF4VStream stream(file);
    RootBox root(stream, nullptr);
    try {
        for (size_t i = 0; root.GetChild(i); i++) { }
        for (TrakBox* track : root.Tracks()) {
            const StblBox* samples = track->Samples();
            const auto* runs = samples ? samples->Find<StscBox>(FourCC("stsc")) : nullptr;
            const auto* chunks = samples ? samples->Find<ChunkOffsetBox>(FourCC("co64")) : nullptr;
            // Starts at 0, which is no sample number: FindChunk answers with chunk 0, and
            // ChunkOffset with 0.
            for (uint32_t sample = 0; runs && chunks && sample < 5; sample++)
                chunks->ChunkOffset(runs->FindChunk(sample).number);
        }
    } catch (const std::exception&) {
        // Most of what is searched with is no file at all.
    }
}
