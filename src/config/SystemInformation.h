#pragma once

// Writes a block about the machine into the log.
void LogSystemInformation();
