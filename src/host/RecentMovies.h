#pragma once

#include "windows.h"

class PlatformFileSystem;
class ZyrelFileString;

// The movies that were opened last, in the registry and at the end of the file menu.

bool FindRecentMovie(PlatformFileSystem& files, int number, ZyrelFileString& location); // from 1
void ShowRecentMovies(PlatformFileSystem& files, HMENU menuBar);
void AddRecentMovie(PlatformFileSystem& files, HMENU menuBar, const char* path); // it becomes the first
