#pragma once

class PlatformFileSystem;
class ZyrelFileString;

// Gives back what a finished recording kept for tables that it didn't fill or that had to
// move, and puts the tables before the media.
//
// The shorter file is written beside the other and takes its place once it is whole, so there
// is a film at any time. One that is much longer than what it would give back stays as it is.
// False: nothing has changed.
bool ShortenMp4(PlatformFileSystem& files, const ZyrelFileString& path);
