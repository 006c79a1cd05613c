#pragma once

class CorePlayer;

// What a user does with mouse or keyboard, done by a script while the program is under
// test ("keyDown", "mouseMove" and so on); else it does nothing. A point is in pixels of the
// stage. Outside the window there is nothing to do.
void DoTestKey(CorePlayer& player, const char* type, int key);
void DoTestMouse(CorePlayer& player, const char* type, double x, double y, int lines);
bool IsTestKey(const char* type);
