#pragma once

class CharString;

// The log: lines of several kinds, of which the configuration chooses those that are
// written. Any thread.

enum class LogKind : int {
    video = 1,
    playerMessage = 4,
    playerTrace = 6,
    actionTrace = 7,
};

bool LogWrite(LogKind kind, const char* line); // false when the kind isn't written
bool LogFormat(LogKind kind, const char* format, ...) __attribute__((format(printf, 2, 3)));
// Without the secrets that URLs carry.
CharString RedactLogLine(const char* text);
// Appends to the file for script traces, when it is switched on.
void WriteTraceFile(const char* text);
