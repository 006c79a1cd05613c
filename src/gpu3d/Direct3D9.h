#pragma once

struct ProgramLibrary;

// The library "d3d9" of the program: a device without a graphics card that lays pictures over each
// other and shows them in a window. 3D content isn't drawn by it but by devices of its own
// (SoftwareDevice3D), so no window waits for a long draw.
ProgramLibrary Direct3D9Library();
