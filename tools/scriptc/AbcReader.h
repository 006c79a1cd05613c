#pragma once

#include "tools/scriptc/AbcFile.h"

#include <span>

namespace scriptc {

// Reads a block of any origin into records. False when it is cut off or breaks
// the format; then `error` says where. Indexes are within their tables afterwards,
// but for those inside of code and of metadata.
bool ReadAbc(std::span<const uint8_t> block, AbcFile& file, std::string& error);

} // namespace scriptc
