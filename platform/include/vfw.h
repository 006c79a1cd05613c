/*
 * Lays down the messages, result codes, flags and parameter blocks of the talk between a caller
 * and a codec. A driver is loaded and opened first, with an ICOPEN that names the wanted kind and
 * handler. Then come the format questions, a BEGIN, one message for each frame and an END, before
 * it is closed and freed. The blocks hold plain pointers to headers and pixels, so the memory
 * behind them stays the caller's and must outlive the call.
 */
#pragma once

#include "wingdi.h"

// Video for Windows: what is said to a codec. There are no functions; a codec's driver procedure is
// called directly.

struct DriverInstance;
using HDRVR = DriverInstance*;

// LOAD and FREE enclose the driver's life, OPEN and CLOSE that of one instance, so they nest in
// this order.
constexpr UINT DRV_LOAD = 0x0001;
constexpr UINT DRV_OPEN = 0x0003;
constexpr UINT DRV_CLOSE = 0x0004;
constexpr UINT DRV_FREE = 0x0006;

constexpr UINT ICM_COMPRESS_GET_FORMAT = 0x4004;
constexpr UINT ICM_COMPRESS_GET_SIZE = 0x4005;
constexpr UINT ICM_COMPRESS_QUERY = 0x4006;
constexpr UINT ICM_COMPRESS_BEGIN = 0x4007;
constexpr UINT ICM_COMPRESS = 0x4008;
constexpr UINT ICM_COMPRESS_END = 0x4009;
constexpr UINT ICM_DECOMPRESS_GET_FORMAT = 0x400A;
constexpr UINT ICM_DECOMPRESS_QUERY = 0x400B;
constexpr UINT ICM_DECOMPRESS_BEGIN = 0x400C;
constexpr UINT ICM_DECOMPRESS = 0x400D;
constexpr UINT ICM_DECOMPRESS_END = 0x400E;
// The EX messages form a set of their own: a codec that answers the plain QUERY well may still
// refuse this one.
constexpr UINT ICM_DECOMPRESSEX_BEGIN = 0x403C;
constexpr UINT ICM_DECOMPRESSEX_QUERY = 0x403D;
constexpr UINT ICM_DECOMPRESSEX = 0x403E;
constexpr UINT ICM_DECOMPRESSEX_END = 0x403F;
constexpr UINT ICM_COMPRESS_FRAMES_INFO = 0x4046;
constexpr UINT ICM_GETSTATE = 0x5000;
constexpr UINT ICM_SETSTATE = 0x5001;
constexpr UINT ICM_GETINFO = 0x5002;
constexpr UINT ICM_ABOUT = 0x500B;

// Failures are negative, so a test for less than 0 catches them all.
constexpr LRESULT ICERR_OK = 0;
constexpr LRESULT ICERR_UNSUPPORTED = -1;
constexpr LRESULT ICERR_BADFORMAT = -2;
constexpr LRESULT ICERR_MEMORY = -3;
constexpr LRESULT ICERR_BADPARAM = -6;
constexpr LRESULT ICERR_BADSIZE = -7;
constexpr LRESULT ICERR_ERROR = -100;

constexpr DWORD ICMODE_COMPRESS = 1;
constexpr DWORD ICMODE_DECOMPRESS = 2;
constexpr DWORD ICCOMPRESS_KEYFRAME = 1;
constexpr DWORD AVIIF_KEYFRAME = 0x10;

constexpr DWORD VIDCF_CRUNCH = 0x02; // can meet a size
constexpr DWORD VIDCF_TEMPORAL = 0x04;
constexpr DWORD VIDCF_COMPRESSFRAMES = 0x08;
constexpr DWORD VIDCF_FASTTEMPORALC = 0x20;

using LPBITMAPINFOHEADER = BITMAPINFOHEADER*;

struct ICOPEN {
    DWORD dwSize;
    DWORD fccType;
    DWORD fccHandler;
    DWORD dwVersion;
    DWORD dwFlags; // an ICMODE_
    LRESULT dwError;
    LPVOID pV1Reserved;
    LPVOID pV2Reserved;
    DWORD dnDevNode;
};

struct ICINFO {
    DWORD dwSize;
    DWORD fccType;
    DWORD fccHandler;
    DWORD dwFlags; // of VIDCF_
    DWORD dwVersion;
    DWORD dwVersionICM;
    WCHAR szName[16];
    WCHAR szDescription[128];
    WCHAR szDriver[128];
};

struct ICCOMPRESS {
    DWORD dwFlags;
    LPBITMAPINFOHEADER lpbiOutput; // biSizeImage takes the frame's size
    LPVOID lpOutput;
    LPBITMAPINFOHEADER lpbiInput;
    LPVOID lpInput;
    DWORD* lpckid;
    DWORD* lpdwFlags; // of AVIIF_
    LONG lFrameNum;
    DWORD dwFrameSize;
    DWORD dwQuality;
    LPBITMAPINFOHEADER lpbiPrev;
    LPVOID lpPrev;
};

// dwRate divided by dwScale is frames a second: 30000 and 1001 give 29.97. At an lDataRate of
// 500000 that leaves 500000 * 1001 / 30000, about 16683 bytes a frame.
struct ICCOMPRESSFRAMES {
    DWORD dwFlags;
    LPBITMAPINFOHEADER lpbiOutput;
    LPARAM lOutput;
    LPBITMAPINFOHEADER lpbiInput;
    LPARAM lInput;
    LONG lStartFrame;
    LONG lFrameCount;
    LONG lQuality;
    LONG lDataRate; // bytes a second
    LONG lKeyRate;
    DWORD dwRate; // frames in dwScale seconds
    DWORD dwScale;
    DWORD dwOverheadPerFrame;
    DWORD dwReserved2;
    LPVOID GetData;
    LPVOID PutData;
};

struct ICDECOMPRESS {
    DWORD dwFlags;
    LPBITMAPINFOHEADER lpbiInput; // biSizeImage is the frame's size
    LPVOID lpInput;
    LPBITMAPINFOHEADER lpbiOutput;
    LPVOID lpOutput;
    DWORD ckid;
};

// Unlike ICDECOMPRESS it carries a rectangle on both sides, so a part of the picture can be taken,
// moved and scaled.
struct ICDECOMPRESSEX {
    DWORD dwFlags;
    LPBITMAPINFOHEADER lpbiSrc;
    LPVOID lpSrc;
    LPBITMAPINFOHEADER lpbiDst;
    LPVOID lpDst;
    int xDst;
    int yDst;
    int dxDst;
    int dyDst;
    int xSrc;
    int ySrc;
    int dxSrc;
    int dySrc;
};
