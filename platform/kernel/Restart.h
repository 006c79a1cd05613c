#pragma once

// Starts the program anew when it has asked for that. For signal handlers.
void RestartAfterCrash(int shortestRunSeconds = 60);
