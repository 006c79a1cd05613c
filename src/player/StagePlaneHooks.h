#pragma once

#include "swf/Geometry.h"

class BitmapImage;
class CorePlayer;
class DisplayContext;
class SecurityContext;

// A picture that lies below everything else on a stage: a film, or 3D content.
struct StagePicture {
    IntRect place;                           // in pixels of the window
    BitmapImage* image;                      // 32 bits a pixel
    int version;                             // another one after each change
    const SecurityContext* source = nullptr; // of a film; null: scripts have drawn it
};

// The script object of a stage that may have such pictures implements it (DisplayContext::stageObject).
class StagePlaneHooks {
public:
    static constexpr int kMaxPictures = 8;

    virtual int listPictures(StagePicture (&/*pictures*/)[kMaxPictures]) { return 0; } // the lowest first
    virtual void takeNewPictures() { }                                                 // of films; runs no script

protected:
    ~StagePlaneHooks() = default;
};

// Films below a stage go on between the stage's own frames.
void TakeNewStagePictures(CorePlayer& player);
int ListStagePictures(const DisplayContext& display, StagePicture (&pictures)[StagePlaneHooks::kMaxPictures]);
