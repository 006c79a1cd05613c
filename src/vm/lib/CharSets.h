#pragma once

class String;

// The code page that a script means with this name, in any case; 0, the system's own,
// for names that nobody knows.
int CodePageOfCharSet(const String* name);
