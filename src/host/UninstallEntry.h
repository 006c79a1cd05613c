#pragma once

// The entry in the system's list of programs. True when the last change succeeded.
bool WriteUninstallEntry(bool remove);

// "-uninstall": the entry, the libraries beside the program and the program itself go.
void RemoveExtractedLibraries();
