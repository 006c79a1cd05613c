#pragma once

// The entry in the system's list of programs. True when the last change succeeded.
bool WriteUninstallEntry(bool remove);

// "-uninstall": the program goes, with the libraries beside it, its entry, and what it kept for the user. False when it
// can't be removed: then everything stays.
bool RemoveExtractedLibraries();
