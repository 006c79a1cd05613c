#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace scriptc {

// Actions as text: a line each, bodies of functions indented.
std::string ListActions(std::span<const uint8_t> code);

} // namespace scriptc
