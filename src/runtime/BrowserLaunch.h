#pragma once

#include "memory/CharString.h"

class PlatformFileSystem;
class ZyrelFileString;
enum class RegistryRoot : int;

// Hands a URL to the program that the user has for it: that of its scheme for "mailto",
// "news" and "telnet", else the browser. The extra bytes, which no zero ends, become its
// query. True when a program took it.
bool LaunchBrowserUrl(const char* url, const char* extraQuery, int extraLength, PlatformFileSystem& files);

// The URL as the browser gets it: quotes, backslashes and all that isn't plain ASCII are encoded.
void AppendAsArgument(CharString& out, const char* url);

// The steps, for tests.

// The registered command of a class ("http", ".htm"), and where it stands.
bool FindOpenCommand(const char* className, PlatformFileSystem& files, RegistryRoot& root, CharString& classKey,
    ZyrelFileString& command);
// Puts the URL in place of "%1" and "%l", or behind the template. It can't end a quoted argument there.
CharString BuildCommandLine(const char* commandTemplate, const char* url);
