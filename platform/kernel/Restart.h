#pragma once

// From now on a crash comes to the exception filter, if there is one, and to the next call.
void WatchForFaults();
// Starts the program anew when it has asked for that. For signal handlers.
void RestartAfterCrash(int shortestRunSeconds = 60);
