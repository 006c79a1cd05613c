#pragma once

// How programs keep the display awake. The desktop part, which knows the
// display, sets the callback; without one nothing is shown, and nothing sleeps.

// keepOn: whether any power request asks for the display. It is called on the
// thread that changed the requests, with no lock held, and once when it is set.
void SetDisplayPowerCallback(void (*changed)(bool keepOn));
