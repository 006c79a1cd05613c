#pragma once

#include <cstdint>
#include <vector>

namespace scriptc {

// A block with every built-in class in its place but without members: enough for
// the machine to start, and small enough to be understood when it doesn't.
std::vector<uint8_t> AssembleCoreBlock();

} // namespace scriptc
