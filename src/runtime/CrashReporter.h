#pragma once

// Writes one minidump into the temporary folder when the process crashes, keeps
// at most five older ones, and leaves the crash itself to the system.
//
// The dumps are numbered: "player_crash_log_(7).mdmp". What CrashAnnotate noted
// goes along as a comment.

// Both calls below do nothing until the administrator's setting allows dumps.
void SetCrashLogEnabled(bool enabled);

void InstallCrashFilter();
void RestoreCrashFilter(); // puts the filter back that was found
