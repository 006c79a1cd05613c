#pragma once

#include "windows.h"

class PlatformFileSystem;

// The movies that were opened last, in the registry and at the end of the file menu.

void ShowRecentMovies(PlatformFileSystem& files, HMENU menuBar);
void AddRecentMovie(PlatformFileSystem& files, HMENU menuBar, const char* path); // it becomes the first
