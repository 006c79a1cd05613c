#pragma once

#include "f4v/TrackBoxes.h"

// Reading a file: its top-level boxes are read one after another, as they are asked for.

namespace orvx::f4v::impl {

// A new box of the class that its type calls for.
std::unique_ptr<Box> CreateBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator);

class RootBox : public Box {
public:
    RootBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator);

    Box* GetChild(size_t index); // null: the file has no more
    MoovBox* GetMovieBox();      // reads on until there is one; null: none
    std::vector<TrakBox*> Tracks();

private:
    Box* ReadNextTopLevelBox();
    void ReadChildBoxes(Box& box, int depth);
};

} // namespace orvx::f4v::impl
