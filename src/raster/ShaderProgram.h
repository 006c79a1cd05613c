#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>

struct ShaderOp;

// Where a pixel shader reads and writes.

struct ShaderImage {
    enum Kind : int8_t { kBytes = 0, kWords = 1, kFloats = 2 }; // blue, green, red, alpha in memory

    int32_t width = 0;
    int32_t height = 0;
    int32_t stride = 0; // bytes from row to row
    int8_t kind = kBytes;
    int8_t channels = 4;
    uint8_t* pixels = nullptr; // null: not bound

    int PixelSize() const { return channels << kind; } // in bytes: a value takes 1, 2 or 4

    void Set(int32_t newWidth, int32_t newHeight, int32_t newStride, int8_t newKind, int8_t newChannels, void* bits)
    {
        *this = { newWidth, newHeight, newStride, newKind, newChannels, static_cast<uint8_t*>(bits) };
    }
};

// Coordinates and addresses of one image while a shader runs; four pixels at a time.
struct alignas(16) ShaderInputState {
    enum Flag : uint32_t {
        kUsesCoordinates = 1,
        kDirectFetch = 2, // read pixel by pixel in step with the output
        kFixedPixel = 4,  // always the same pixel
        kPointerMoves = 8,
    };

    float x[4] = {};
    float y[4] = {};
    float rowX[4] = {};
    float rowY[4] = {};
    float xStep = 0; // to the next pixel of a row
    float yStep = 0;
    float xRowStep = 0; // to the next row
    float yRowStep = 0;
    float xGroupStep = 0;
    float yGroupStep = 0;
    float xOffset = -0.5f;
    float yOffset = -0.5f;
    uint8_t* pixel = nullptr;
    int32_t pixelStep = 0;
    int32_t rowSkip = 0;
    uint32_t flags = 0;

    void SetStart(float startX, float startY)
    {
        for (int i = 0; i < 4; i++) {
            rowX[i] = x[i] = xStep * float(i) + (startX - xOffset);
            rowY[i] = y[i] = yStep * float(i) + (startY - yOffset);
        }
    }
};

// Runs a compiled pixel shader over rows of pixels. Image and input 0 are the output,
// image t + 1 and input t + 1 belong to texture t.
//
// Runners come in sets, one for each thread that may take part; the first one knows them
// all and is the one that users set up.
class alignas(16) ShaderProgram {
public:
    static constexpr int kMaxImages = 16;
    static constexpr int kMaxRunners = 17;

    virtual ~ShaderProgram() = default;

    // Pixels go in groups of the lane count, 1 to 4; a rest of the width that fills no group
    // is left out. Does nothing when the shader reads an image that is not bound.
    virtual void Run(int width, int rows, int laneCount) = 0;

    ShaderInputState* InputState(int k) { return k >= 0 && k < kMaxImages ? &m_inputs[k] : nullptr; }
    ShaderImage* Image(int k) { return k >= 0 && k < kMaxImages ? &m_images[k] : nullptr; }

    // The set's runner for a thread; null when there is none.
    ShaderProgram* GetRunner(int index) const { return index >= 0 && index < kMaxRunners ? m_runners[index] : nullptr; }
    // Sets the others up like the first one, on which this is called: before several threads
    // run them, since each changes its own while it runs.
    void ShareSetup();

    // Set by users that run many rows. A run that is cancelled ends with the row it is in.
    std::atomic<int32_t>* rowsStarted = nullptr;
    const std::atomic<bool>* cancelled = nullptr;

    int steps = 1; // for each group of pixels
    // Whole groups that run between two looks at the window: a program may be so long that a row takes minutes.
    int PixelsAtOnce() const
    {
        constexpr int kMostSteps = 1 << 22;
        return std::max((kMostSteps / steps) & ~3, 4);
    }

protected:
    friend ShaderProgram* CreateShaderRunners(const ShaderOp* ops, const ShaderImage* images, bool parallel);
    friend void DestroyShaderRunners(ShaderProgram* first);

    ShaderInputState m_inputs[kMaxImages];
    ShaderImage m_images[kMaxImages];
    ShaderProgram* m_runners[kMaxRunners] = { this };
    void* m_block = nullptr; // the memory that holds the runner and its registers
};

// A set of runners for a list of operations as the loader made it, one for each thread that
// may take part, or a single one. The images are copied; null leaves them unbound.
ShaderProgram* CreateShaderRunners(const ShaderOp* ops, const ShaderImage* images, bool parallel);
// The whole set; null is ignored.
void DestroyShaderRunners(ShaderProgram* first);

// Memory for the pictures of shaders, at a multiple of a power of two; null when there is none.
void* ShaderAlignedAlloc(size_t alignment, size_t size);
void ShaderAlignedFree(void* block); // null is ignored
