#pragma once

#include <cstdint>

// Whether the lines around shapes count when something is measured.
enum class Strokes : uint8_t { with, without };
