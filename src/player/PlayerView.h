#pragma once

#include "swf/Geometry.h"

#include <cstdint>

class CorePlayer;
class DisplayContext;

enum class RenderQuality : int { low = 0, medium = 1, high = 2, aa8x8 = 3, aa16x16 = 4 };

// How a player shows its stages: quality, zoom and full screen.
class PlayerView {
public:
    explicit PlayerView(CorePlayer& player)
        : m_player(player)
    {
    }

    void SetQuality(int level, bool best, bool automatic, bool linear);
    bool SetQualityByName(const char* name);
    const char* GetQualityName() const;
    void ApplyQuality(int level); // for now: what was set stays wanted
    int GetWantedQuality() const { return m_wantedQuality; }

    void ZoomBy(DisplayContext* display, int32_t factor, const IntPoint* about = nullptr);
    void ShowAll();
    void ShowActualSize();
    void SetStageSize(int width, int height, int indicator);
    void SetFullScreenRect(int xmin, int ymin, int xmax, int ymax);
    void SetFullScreenRect(const IntRect& rect) { SetFullScreenRect(rect.xmin, rect.ymin, rect.xmax, rect.ymax); }
    void SetWindowMode(int mode);

    int quality = 2; // a RenderQuality
    bool qualityBest = false;
    bool qualityAuto = false;
    bool qualityLinear = false;
    int windowMode = 0;
    bool fullScreenPermitted = true; // a page that shows the player would refuse it
    bool fullScreenEnabled = true;
    IntRect fullScreenRect; // pixels

private:
    CorePlayer& m_player;
    int m_wantedQuality = 2;
};
