#pragma once

#include "f4v/FragmentBoxes.h"
#include "f4v/TrackBoxes.h"

// Reading a file: its top-level boxes are read one after another, as they are asked for.
//
// Only tests read with it, to see what the library has written. The films that people play are read by
// media/file/Mp4Movie.

namespace orvx::f4v::impl {

// A new box of the class that its type calls for.
std::unique_ptr<Box> CreateBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator);

class RootBox : public Box {
public:
    RootBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator);

    Box* GetChild(size_t index);   // null: the file has no more
    MoovBox* FindMovieBox() const; // among what has been read; null: none
    MoovBox* GetMovieBox();        // reads on until there is one; null: none
    std::vector<TrakBox*> Tracks();
    int64_t EndOfFragments(uint32_t trackId) const; // of those read so far, in the track's timescale

private:
    Box* ReadNextTopLevelBox();
    void ReadMovieAhead(uint64_t position);
    std::unique_ptr<Box> ReadWhole(const BoxHeader& header);
    void ReadChildBoxes(Box& box, int depth);

    std::unique_ptr<Box> m_movieAhead; // that fragments before it needed
};

} // namespace orvx::f4v::impl
