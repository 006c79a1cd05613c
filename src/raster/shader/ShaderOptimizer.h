#pragma once

#include "raster/shader/ShaderOp.h"

#include <vector>

// Removes most of the copies that the loader makes: what reads a copy reads the original, and
// what nothing reads is not computed. Results stay the same, bit by bit.
//
// For a list whose branches are linked: operations stay in their places, removed ones do nothing.
void OptimizeShader(std::vector<ShaderOp>& ops);
