#pragma once

class CharString;

// For the program's help: where an administrator's file lies, and all that it may set.
void DescribeConfiguration(CharString& out);
// Each key with its values, in a line of its own.
void DescribeConfigKeys(CharString& out);
