#pragma once

// Runs the next action that a DesktopDriver keeps for idle moments of the thread that
// made it. False when there is none.
bool RunIdleAction();
