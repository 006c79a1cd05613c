#pragma once

#include <cstddef>
#include <cstdint>

// Conversions between UTF-8, UTF-16 and code pages.
//
// A byte that begins no valid UTF-8 sequence becomes the unit of the same value;
// a surrogate without its partner becomes three bytes, and these become that
// surrogate again. Nothing beyond the given length or terminator is read.
// "New" results come from FixedAlloc, are terminated and belong to the caller;
// an empty or null text gives a new empty string.

// Without out: the number of units needed. Otherwise the units written, at most
// capacity; a terminator follows when there is room and isn't counted. A pair
// that doesn't fit whole is left out. Length -1: terminated.
int UTF8ToUTF16(const char* bytes, int length, char16_t* out, int capacity);

// New. The third form ends at count units, which need not be aligned, or at a 0.
char16_t* UTF8ToUTF16Dup(const char* text);
char* UTF16ToUTF8Dup(const char16_t* text, bool swap = false); // swap: big-endian units
char* UTF16ToUTF8Dup(const void* units, size_t count, bool swap);

// Writes the bytes of a unit and returns their count. A high surrogate followed
// by a low one gives 4: the caller skips the next unit.
int EncodeUTF8Char(char16_t unit, char16_t next, char* out);

// The length of the sequence that a lead byte announces, 1 for any other byte.
int UTF8SequenceLength(uint8_t lead);

enum TextEncoding {
    kTextUTF8 = 0,
    kTextUTF16BigEndian = 1,
    kTextUTF16LittleEndian = 2,
    kTextWestern = 3,  // code page 1252
    kTextJapanese = 4, // code page 932
    kTextAnsi = 5,     // GetACP()
    kTextSystem = 6,   // CP_ACP
};

// New. Length counts bytes; -1: terminated (by a zero unit in UTF-16).
char* DecodeToUTF8(const void* bytes, int length, int encoding);

char* ConvertUtf8ToSystemCodePage(const char* text); // new; empty when it fails

constexpr unsigned kSystemCodePage = 0;

// New; empty when they fail. Length -1: terminated.
char16_t* CodePageToUTF16Dup(const char* bytes, int length, unsigned codePage);
char* UTF16ToCodePageDup(const char16_t* text, unsigned codePage);

bool IsUTF16CodePage(int codePage); // 1200 little-endian, 1201 big-endian

// Content below version 6 numbers characters as Western Windows does: 128 is the euro sign.
char16_t CharacterOfOldCode(int code);
int OldCodeOfCharacter(char16_t character);

int WideStrLen(const char16_t* text);

// The difference of the first differing units, 0 when equal.
int WStrCmp(const char16_t* a, const char16_t* b);
int WStrNCmp(const char16_t* a, const char16_t* b, int n);
int WStrNCmpNoCase(const char16_t* a, const char16_t* b, int n); // after case folding

// Unit by unit in place: the ASCII letters, and from the first other unit on the
// platform's mapping.
void MapWideCase(char16_t* units, int count, bool upper);
