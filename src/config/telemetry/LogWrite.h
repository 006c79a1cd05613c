#pragma once

#include <cstdint>

class CharString;
struct AdminConfig;

// The log: lines of several kinds, of which the configuration chooses those that are
// written. Any thread. Secrets that URLs carry are taken out of everything.

enum class LogKind : int {
    video = 1,
    playerMessage = 4,
    playerTrace = 6,
    actionTrace = 7,
};

bool LogWrite(LogKind kind, const char* line); // false when the kind isn't written
bool LogFormat(LogKind kind, const char* format, ...) __attribute__((format(printf, 2, 3)));
void WriteRirurLogText(const char* text); // as it is, whatever the kinds
// Appends to the file for script traces, when it is switched on.
void WriteTraceFile(const char* text);
void LogSystemInformation(); // a block about the machine

bool IsLogKindWritten(LogKind kind);

// What scripts may change of it. Main thread.
void EnablePlayerLogging(bool enable);       // the kinds of the traces
void SetLogSizeByScript(uint32_t kilobytes); // held between 1 KB and 100 MB

// With the globals: from the first reference to the last. Main thread.
void StartLog(const AdminConfig& config);
void EndLog();

// Without the secrets that URLs carry: tickets, passwords, logins, also in a URL that
// another one carries.
CharString RedactLogLine(const char* text);
