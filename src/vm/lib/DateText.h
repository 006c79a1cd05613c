#pragma once

class String;

// Reads a date as people write it, "Jan 2 2006 3:04 PM" or "1/2/2006" or what dates
// give as their text. Milliseconds since 1970, NaN for anything else.
double ParseDateText(const String* text);
