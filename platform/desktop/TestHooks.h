#pragma once

// Runs the next action that a DesktopTest keeps for idle moments of the thread that
// made it. False when there is none.
bool RunIdleAction();
