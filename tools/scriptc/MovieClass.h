#pragma once

#include "tools/scriptc/Definitions.h"

namespace scriptc {

// The class that begins a movie: a public Sprite with the name of its file. Null when there is none; the message then
// says what to write.
const ClassInfo* FindMovieClass(World& world, const FileNode& file, Messages& messages);

} // namespace scriptc
