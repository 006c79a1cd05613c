#pragma once

#include "display/StereoSettings.h"
#include "memory/FixedSizeHeap.h"

#include <memory>

class BitmapImage;
class ShaderCode;
class SoftRenderer;
class SoftSurface;
class WorkerPool;

// Shows films whose pictures hold two views, for glasses with a red and a cyan side. It has the
// renderer of 3D content mix them. Main thread.
class StereoFilm final : public StereoSettings, public FixedObject {
public:
    explicit StereoFilm(WorkerPool* pool); // null: one thread draws
    ~StereoFilm() override;

    // All but what needs a device that shows each eye its own picture.
    bool CanSetMode(int newLayout, int newOutput) const override;

    // What is seen of a picture, as large as one view. False when there is no memory.
    bool Draw(BitmapImage& picture, BitmapImage& out);

private:
    void Prepare();
    bool MakeSurfaces(int width, int height); // false when there is no memory
    void DrawViews();

    WorkerPool* const m_pool;
    std::unique_ptr<SoftRenderer> m_renderer; // from the first picture on
    std::unique_ptr<SoftSurface> m_film;
    std::unique_ptr<SoftSurface> m_target;
    std::unique_ptr<ShaderCode> m_program;
    int m_programOutput = -1; // that it was made for
};

// Chooses the best way to show films of a layout that the settings admit.
void ApplyStereo(StereoSettings& settings, int layout);
