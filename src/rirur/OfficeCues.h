#pragma once

struct ProcessImage;
struct ScreenCue;

// What scripts hear of the program that the user works with. Office programs tell which document they
// show, and which part of it. False: there is nothing to tell.
bool DescribeProgram(const ProcessImage& image, ScreenCue& cue);
