#pragma once

class CharString;
class CorePlayer;
class ScriptObject;
class ScriptPlayer;
class SecurityContext;

// Texts that travel with requests, or come of them.

// The movie's address for the code: of one behind a redirect that it may not know of only the server, or nothing.
CharString UrlToTell(ScriptPlayer& movie, const SecurityContext* code);

// What content wants an upload to send besides: "name: value" lines, and "name=value" pairs.
void GetCustomHeaders(CorePlayer& player, CharString& out);
void GetCustomCookies(CorePlayer& player, CharString& out);

// Sets a member for each variable of an URL-encoded text.
void DecodeUrlVariables(ScriptObject* object, const char* text, int swfVersion);

// Whether a POST body is multipart form data that carries a file.
bool PostContainsUpload(const char* contentType, const void* body, int length);
