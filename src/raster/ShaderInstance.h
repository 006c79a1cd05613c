#pragma once

#include "raster/ShaderProgram.h"
#include "raster/shader/ShaderOp.h"

#include <vector>

// A pixel shader that was made ready for use: its operations with the values of its parameters,
// and the pictures that it reads. Counted; several users share it and none changes it. On the
// player's thread.
class ShaderInstance {
public:
    explicit ShaderInstance(std::vector<ShaderOp> newOps)
        : ops(std::move(newOps))
    {
    }
    ShaderInstance(const ShaderInstance&) = delete;
    ShaderInstance& operator=(const ShaderInstance&) = delete;

    void AddRef() { m_references++; }
    void Release()
    {
        if (--m_references == 0)
            delete this;
    }

    std::vector<ShaderOp> ops; // as the loader made them; empty without a program
    // As runners take them: texture t is image t + 1. The pixels come from ShaderAlignedAlloc and
    // go with the instance.
    ShaderImage images[ShaderProgram::kMaxImages];

private:
    ~ShaderInstance()
    {
        for (const ShaderImage& image : images)
            ShaderAlignedFree(image.pixels);
    }

    int m_references = 1;
};
