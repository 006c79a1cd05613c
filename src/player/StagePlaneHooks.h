#pragma once

class RRasterizer;

// What lies below everything else on a stage: 3D content. The script object of a stage that has
// any implements it (DisplayContext::stageObject).
class StagePlaneHooks {
public:
    // Called while the stage is painted, right after its background.
    virtual void addPlanes(RRasterizer& rasterizer) { }

protected:
    ~StagePlaneHooks() = default;
};
