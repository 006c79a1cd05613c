#pragma once

#include "vfw.h"

// The VP6 codec as a Video for Windows driver. The driver's id is what DRV_OPEN gave; one thread at
// a time uses it.
LRESULT Vp6DriverProc(DWORD_PTR id, HDRVR driver, UINT message, LPARAM first, LPARAM second);

constexpr UINT ICM_VP6_SET_REFERENCE = 0x4081;
constexpr UINT ICM_VP6_SET_SCALING = 0x4082;
constexpr UINT ICM_VP6_RECOVERY_FRAME = 0x4083;
constexpr UINT ICM_VP6_GET_RECONSTRUCTION = 0x4084;
constexpr UINT ICM_VP6_SET_DECODER_CPU = 0x408E;
constexpr UINT ICM_VP6_SET_POSTPROC = 0x4092;
constexpr UINT ICM_VP6_SET_ALPHA = 0x4094;
constexpr UINT ICM_VP6_GET_ALPHA = 0x4095;
constexpr UINT ICM_VP6_SET_ALPHA_VALUE = 0x4096;
constexpr UINT ICM_VP6_SET_FRAME_TIME = 0x4097; // low and high word of a running time in units of 100 ns
constexpr UINT ICM_VP6_GET_STATIC_SHARE = 0x4098;
