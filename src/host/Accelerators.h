#pragma once

// The command of a key with its modifiers; 0 for none.
int FindAccelerator(int virtualKey, bool control, bool alt, bool shift);
