#pragma once

class CorePlayer;

// Calls found with the name of each font of the system, in UTF-8. There are none where the
// administrator keeps them from content.
void ForEachDeviceFont(const CorePlayer& player, void (*found)(const char* name, void* user), void* user);
