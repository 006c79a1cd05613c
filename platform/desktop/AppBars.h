#pragma once

struct Desktop;

// Under the lock: the monitors changed, and bars have to find their place again.
void TellBars(Desktop& desktop);
