#pragma once

#include "raster/Gradient.h"

class GradientRampCache;
class PurgeManager;
class RasterPoolSet;
class TextHooks;
class WorkerPool;
struct RasterPools;

// The player as the rasteriser sees it; CorePlayer is one. It keeps what outlives a
// paint: memory pools and gradient ramps.
//
// Tests paint with a plain object of this class.
class RasterPlayer {
public:
    RasterPlayer();
    virtual ~RasterPlayer();
    RasterPlayer(const RasterPlayer&) = delete;
    RasterPlayer& operator=(const RasterPlayer&) = delete;

    virtual int GetSwfVersion() { return 15; } // that governs behaviour
    virtual bool IsSwf8OrLater() { return GetSwfVersion() >= 8; }
    virtual void ReportCorruptSwf() { }
    virtual WorkerPool* GetWorkerPool() { return nullptr; }     // null: one thread paints all
    virtual PurgeManager* GetPurgeManager() { return nullptr; } // null: pixels stay
    virtual TextHooks* GetTextHooks() { return nullptr; }       // draws the glyphs of glyph runs
    virtual void WritePaintSpan(uint64_t startTime) { }         // telemetry: a paint that began then has ended
    virtual uint64_t GetTelemetryTime() { return 0; }           // 0 while nothing records

    // The pools of a band: 0 is the rasteriser itself, 1 to 15 are its workers. Each
    // band touches its own only.
    RasterPools& GetRasterPools(int band);

    // Shared by all fills with the same stops; null when memory fails. Each answer is
    // given back once.
    const GradientRamp* GetGradientRamp(const GradientRecord& record, int interpolation);
    void ReleaseGradientRamp(const GradientRamp* ramp);

private:
    RasterPoolSet* m_pools;
    GradientRampCache* m_ramps;
};
