#pragma once

#include "windef.h"

// Multimedia timers, sound output and input.

using MMRESULT = UINT;

constexpr MMRESULT MMSYSERR_NOERROR = 0;
constexpr MMRESULT MMSYSERR_BADDEVICEID = 2;
constexpr MMRESULT MMSYSERR_INVALHANDLE = 5;
constexpr MMRESULT MMSYSERR_NODRIVER = 6;
constexpr MMRESULT MMSYSERR_NOMEM = 7;
constexpr MMRESULT MMSYSERR_INVALPARAM = 11;
constexpr MMRESULT WAVERR_BADFORMAT = 32;
constexpr MMRESULT WAVERR_STILLPLAYING = 33;
constexpr MMRESULT WAVERR_UNPREPARED = 34;

// ---- Timers

constexpr MMRESULT TIMERR_NOERROR = 0;
constexpr MMRESULT TIMERR_NOCANDO = 97;

constexpr UINT TIME_ONESHOT = 0x0000;
constexpr UINT TIME_PERIODIC = 0x0001;
constexpr UINT TIME_CALLBACK_FUNCTION = 0x0000;

struct TIMECAPS {
    UINT wPeriodMin;
    UINT wPeriodMax;
};
using LPTIMECAPS = TIMECAPS*;

using LPTIMECALLBACK = void(CALLBACK*)(UINT timer, UINT message, DWORD_PTR user, DWORD_PTR, DWORD_PTR);

// Milliseconds of a clock that never goes back, the same as GetTickCount().
DWORD WINAPI timeGetTime();
MMRESULT WINAPI timeGetDevCaps(LPTIMECAPS capabilities, UINT size);
MMRESULT WINAPI timeBeginPeriod(UINT period);
MMRESULT WINAPI timeEndPeriod(UINT period);

// Calls back on a thread of its own; answers the timer's number, 0 on failure.
MMRESULT WINAPI timeSetEvent(UINT delay, UINT resolution, LPTIMECALLBACK callback, DWORD_PTR user, UINT flags);
// Returns when the callback is not running any more, except from inside one.
MMRESULT WINAPI timeKillEvent(UINT timer);

// ---- Sound output: the user's default device. Where there is none, silence is played at
// the same pace.

struct WaveOutput;
using HWAVEOUT = WaveOutput*;
using LPHWAVEOUT = HWAVEOUT*;

constexpr UINT WAVE_MAPPER = UINT(-1);
constexpr WORD WAVE_FORMAT_PCM = 1;
constexpr DWORD CALLBACK_FUNCTION = 0x30000;

constexpr DWORD WAVE_FORMAT_2M16 = 0x40;
constexpr DWORD WAVE_FORMAT_2S16 = 0x80;
constexpr DWORD WAVE_FORMAT_4M16 = 0x400;

struct WAVEFORMATEX {
    WORD wFormatTag;
    WORD nChannels;
    DWORD nSamplesPerSec;
    DWORD nAvgBytesPerSec;
    WORD nBlockAlign;
    WORD wBitsPerSample; // 8 or 16
    WORD cbSize;
};
using LPCWAVEFORMATEX = const WAVEFORMATEX*;

constexpr DWORD WHDR_DONE = 0x1;
constexpr DWORD WHDR_PREPARED = 0x2;
constexpr DWORD WHDR_INQUEUE = 0x10;

struct WAVEHDR {
    char* lpData;
    DWORD dwBufferLength;
    DWORD dwBytesRecorded;
    DWORD_PTR dwUser;
    DWORD dwFlags;
    DWORD dwLoops;
    WAVEHDR* lpNext;
    DWORD_PTR reserved;
};
using LPWAVEHDR = WAVEHDR*;

constexpr UINT TIME_MS = 1;
constexpr UINT TIME_SAMPLES = 2;
constexpr UINT TIME_BYTES = 4;

struct MMTIME {
    UINT wType;
    union {
        DWORD ms;
        DWORD sample;
        DWORD cb;
    } u;
};
using LPMMTIME = MMTIME*;

constexpr UINT WOM_OPEN = 0x3BB;
constexpr UINT WOM_CLOSE = 0x3BC;
constexpr UINT WOM_DONE = 0x3BD;

using LPWAVECALLBACK = void(CALLBACK*)(HWAVEOUT device, UINT message, DWORD_PTR user, DWORD_PTR header, DWORD_PTR);

// Only WAVE_MAPPER, plain samples and CALLBACK_FUNCTION, whose calls come on the device's
// own thread.
MMRESULT WINAPI waveOutOpen(
    LPHWAVEOUT device, UINT id, LPCWAVEFORMATEX format, DWORD_PTR callback, DWORD_PTR user, DWORD flags);
MMRESULT WINAPI waveOutPrepareHeader(HWAVEOUT device, LPWAVEHDR header, UINT size);
MMRESULT WINAPI waveOutUnprepareHeader(HWAVEOUT device, LPWAVEHDR header, UINT size);
MMRESULT WINAPI waveOutWrite(HWAVEOUT device, LPWAVEHDR header, UINT size);
// Gives all blocks back. It returns when every WOM_DONE has run, so the caller holds no
// lock that the callback takes.
MMRESULT WINAPI waveOutReset(HWAVEOUT device);
MMRESULT WINAPI waveOutClose(HWAVEOUT device);                                 // WAVERR_STILLPLAYING while blocks wait
MMRESULT WINAPI waveOutGetPosition(HWAVEOUT device, LPMMTIME time, UINT size); // always TIME_BYTES

// ---- Sound input. Device 0 is the user's default one when it records, then comes each card
// that does.

struct WaveInput;
using HWAVEIN = WaveInput*;
using LPHWAVEIN = HWAVEIN*;

struct WAVEINCAPSW {
    WORD wMid;
    WORD wPid;
    UINT vDriverVersion;
    WCHAR szPname[32];
    DWORD dwFormats;
    WORD wChannels;
    WORD wReserved1;
};
using LPWAVEINCAPSW = WAVEINCAPSW*;

constexpr UINT WIM_DATA = 0x3C0;

using LPWAVEINCALLBACK = void(CALLBACK*)(HWAVEIN device, UINT message, DWORD_PTR user, DWORD_PTR header, DWORD_PTR);

UINT WINAPI waveInGetNumDevs();
MMRESULT WINAPI waveInGetDevCapsW(UINT_PTR device, LPWAVEINCAPSW capabilities, UINT size);
// Only plain samples of 16 bits and CALLBACK_FUNCTION, whose calls come on the device's own
// thread.
MMRESULT WINAPI waveInOpen(
    LPHWAVEIN device, UINT id, LPCWAVEFORMATEX format, DWORD_PTR callback, DWORD_PTR user, DWORD flags);
MMRESULT WINAPI waveInPrepareHeader(HWAVEIN device, LPWAVEHDR header, UINT size);
MMRESULT WINAPI waveInUnprepareHeader(HWAVEIN device, LPWAVEHDR header, UINT size);
// What is heard while no buffer waits is lost. MMSYSERR_NODRIVER: the device has vanished.
MMRESULT WINAPI waveInAddBuffer(HWAVEIN device, LPWAVEHDR header, UINT size);
MMRESULT WINAPI waveInStart(HWAVEIN device);
// Gives all buffers back. It returns when every WIM_DATA has run, so the caller holds no lock
// that the callback takes.
MMRESULT WINAPI waveInReset(HWAVEIN device);
MMRESULT WINAPI waveInClose(HWAVEIN device); // WAVERR_STILLPLAYING while buffers wait
