#pragma once

class ShaderTokenBuilder;
class StereoSettings;

// The pixel program that shows a film below a stage: its pictures are in sampler 0, the places of
// its views in the texture coordinates 0 and 1. To mix two views it reads their colour rows from
// kStereoRowConstant on.

constexpr int kStereoRowConstant = 7;

void BuildStageVideoProgram(ShaderTokenBuilder& out, const StereoSettings* stereo, bool hasAlpha);
