#pragma once

class CharString;
class CoreGlobals;

// The files in which administrators, and authors of movies, set what the program may do.

void ReadConfigFiles(CoreGlobals& globals);
// For the program's help: where an administrator's file lies, and all that it may set.
void DescribeConfiguration(CharString& out);
