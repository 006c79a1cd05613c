#pragma once

struct Desktop;

// Tells the bars at the edges of the screen that the monitors changed, and that they have to
// find their place again. Under the lock.
void TellBars(Desktop& desktop);
