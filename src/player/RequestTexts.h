#pragma once

class CharString;
class CorePlayer;
class ScriptObject;
class ScriptPlayer;
class SecurityContext;

// Texts that travel with requests, or come of them.

// Content that may read the movie knows its address, and so does the content that asked for it, unless the address led
// elsewhere. Others are told of the server alone, or nothing.
bool MayKnowUrl(ScriptPlayer& movie, const SecurityContext* code);
CharString UrlToTell(ScriptPlayer& movie, const SecurityContext* code);

// Whether this content's texts of 8 bits come and go in the system's code page. What the opened movie has chosen holds
// for guests, too, until they choose for themselves.
bool UsesCodePage(const CorePlayer& player, const SecurityContext* content);
void UseCodePage(CorePlayer& player, const SecurityContext* content, bool on);

// What content wants an upload to send besides: "name: value" lines, and "name=value" pairs.
void GetCustomHeaders(CorePlayer& player, CharString& out);
void GetCustomCookies(CorePlayer& player, CharString& out);

// Sets a member for each variable of an URL-encoded text.
void DecodeUrlVariables(ScriptObject* object, const char* text, int swfVersion);

// Whether a POST body is multipart form data that carries a file.
bool PostContainsUpload(const char* contentType, const void* body, int length);

// The headers of a request as HttpHeaders::kRequest reads them, from an array of names and
// values. False when one of them is refused. An empty content type means form data.
bool BuildRequestHeaders(const char* contentType, ScriptObject* pairs, CharString& out);
