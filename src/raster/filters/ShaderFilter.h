#pragma once

#include "memory/Collector.h"
#include "raster/filters/BitmapFilter.h"

class ShaderInstance;

// Draws what a script's pixel shader makes of the source, its first texture.
struct ShaderFilter : BitmapFilter {
    explicit ShaderFilter(Collector& collector);
    ShaderFilter(const ShaderFilter& other);
    ~ShaderFilter() override;
    ShaderFilter& operator=(const ShaderFilter&) = delete;

    int GetType() const override { return kShaderFilter; }
    BitmapFilter* Clone() const override;
    bool Equals(const BitmapFilter& other) const override;
    IntRect GetFilterRect(const IntRect&, const IntRect& input, int multiplier, const FilterScale&) const override;
    bool Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
        const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale& scale) const override;

    // The script's object, which stays alive as long as the filter, and its program or null.
    void SetShader(void* newScriptShader, ShaderInstance* newInstance);
    void* GetScriptShader() const { return m_scriptShader; }

    // How far the result reaches beyond the source.
    int left = 0;
    int right = 0;
    int top = 0;
    int bottom = 0;

private:
    Collector& m_collector;
    void* m_scriptShader = nullptr;
    CollectorRoot m_root; // of that pointer
    ShaderInstance* m_instance = nullptr;
};
