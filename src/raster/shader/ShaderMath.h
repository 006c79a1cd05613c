#pragma once

// The precise functions of pixel shaders: the steps of the x87 unit, with each result
// rounded to single precision. Compiled shaders take the same steps.

float ShaderSin(float x);
float ShaderCos(float x);
float ShaderTan(float x);
float ShaderAsin(float x);
float ShaderAcos(float x);
float ShaderAtan2(float y, float x);
float ShaderLog(float x);
float ShaderLog2(float x);
float JitPowFloat(float x, float y);
float JitExpFloat(float x);
float JitExp2Float(float x);
