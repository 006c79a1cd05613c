#pragma once

#include "HarmlessBases.h"
#include "gpu3d/ProgramValidator.h"
#include "gpu3d/UploadRangeSet.h"
#include "memory/FixedSizeHeap.h"

#include <atomic>

HARMLESS_BASES_BEGIN

class Context3D;
class SoftSurface;

// What scripts create in a 3D context. Each belongs to the script object that made it, to the state
// that names it, and to draws that wait; the last of them deletes it. It outlives its context, but
// takes no uploads any more.
//
// These classes keep the books. Their uploads succeed without doing anything, which is what a
// disposed context offers; a living one derives its own from them.

enum class ResourceKind : int { kNone, kTexture, kCubeTexture, kProgram = 4, kIndexBuffer, kVertexBuffer, kCount };

// Formats of textures. Scripts reach "bgra" and "compressed".
enum TextureFormat3D : int {
    kNoTextureFormat,
    kBgra,
    kRgbaFloat,
    kLuminance,
    kRedFloat,
    kDepthTexture,
    kCompressed,
    kTextureFormatCount
};

class Context3DResource : public FixedObject {
public:
    explicit Context3DResource(Context3D* context);
    virtual void Detach(); // gives back what the context lent
    virtual ResourceKind Kind() const { return ResourceKind::kNone; }
    virtual bool IsValid() const = 0;
    Context3DResource(const Context3DResource&) = delete;
    Context3DResource& operator=(const Context3DResource&) = delete;

    void AddReference();
    void Release();

    Context3D* Context() const { return m_context; } // null: gone
    uint32_t UID() const { return m_uid; }           // another one after each upload
    void RenewUID();

    // Uploads wait for draws that still need what was there before.
    void WaitUntilUnqueued();
    // What was reserved for it (Context3DResourceLimits), and goes back with it.
    void SetBudget(uint32_t bytes)
    {
        m_budget = bytes;
        m_hasBudget = true;
    }

protected:
    virtual ~Context3DResource();

private:
    friend class Context3D;

    uint32_t m_uid;
    std::atomic<int> m_references { 1 }; // the creator's
    Context3D* m_context;
    std::atomic<int> m_queuedUses { 0 }; // by the threads of all contexts: a script may name it in another one
    uint32_t m_budget = 0;
    bool m_hasBudget = false;
};

// Drops one reference and forgets it.
template <class Resource> void ReleaseResource(Resource*& resource)
{
    if (resource)
        resource->Release();
    resource = nullptr;
}

template <class Resource> void ReplaceResource(Resource*& current, Resource* resource)
{
    if (resource)
        resource->AddReference();
    ReleaseResource(current);
    current = resource;
}

int CountMipLevels(uint32_t width, uint32_t height);
uint32_t TextureMemorySize(uint32_t width, uint32_t height, int format); // what it counts as, all levels included

// What 2D and cube textures share: pixels by faces and levels.
class TextureBase3D : public Context3DResource {
public:
    using Context3DResource::Context3DResource;

    bool IsValid() const override { return m_width && m_height && m_format; }

    // The rows of one level. A smaller picture leaves the rest of the level 0, a larger one is cut.
    virtual bool UploadLevel(int face, int level, const uint8_t* pixels, int rowBytes, int format, uint32_t width,
        uint32_t height, bool isReversed)
    {
        return true;
    }
    bool IsReadyForSampling(bool levelZeroOnly) const;
    void MarkComplete(int face) { m_missingLevels[face] = 0; }
    void MarkAsTarget() { m_wasTarget = true; }

    int Format() const { return m_format; }
    uint32_t Width() const { return m_width; }
    uint32_t Height() const { return m_height; }
    int Faces() const { return Kind() == ResourceKind::kCubeTexture ? 6 : 1; }

protected:
    void SetSize(uint32_t width, uint32_t height, int format);

    int m_format = kNoTextureFormat;
    uint32_t m_width = 0;
    uint32_t m_height = 0;
    uint32_t m_missingLevels[6] = {}; // a bit for each
    bool m_wasTarget = false;
};

class TextureResource : public TextureBase3D {
public:
    using TextureBase3D::TextureBase3D;
    ResourceKind Kind() const override { return ResourceKind::kTexture; }
};

class CubeTextureResource : public TextureBase3D {
public:
    using TextureBase3D::TextureBase3D;
    ResourceKind Kind() const override { return ResourceKind::kCubeTexture; }
};

class ProgramResource : public Context3DResource {
public:
    using Context3DResource::Context3DResource;
    ResourceKind Kind() const override { return ResourceKind::kProgram; }
    bool IsValid() const override { return false; }

    // Raises what is wrong with the programs in the script.
    bool UploadChecked(std::span<const uint8_t> vertex, std::span<const uint8_t> fragment, Context3DErrorHooks* script);
    virtual bool Upload(std::span<const uint8_t> vertex, std::span<const uint8_t> fragment, ProgramErrorReport& report)
    {
        return true;
    }

    const ProgramInfo& Vertex() const { return m_vertex; }
    const ProgramInfo& Fragment() const { return m_fragment; }
    const SamplerDescriptor& Sampler(int sampler) const { return m_fragment.samplers[sampler]; }

protected:
    ProgramInfo m_fragment;
    ProgramInfo m_vertex;
};

class IndexBufferResource : public Context3DResource {
public:
    using Context3DResource::Context3DResource;
    ResourceKind Kind() const override { return ResourceKind::kIndexBuffer; }
    bool IsValid() const override { return m_count; }

    virtual bool UploadFromBytes(const uint8_t* data, uint32_t start, uint32_t count) { return true; }
    virtual bool UploadFromNumbers(const uint32_t* values, uint32_t start, uint32_t count) { return true; }

    uint32_t Count() const { return m_count; }
    uint16_t LargestIndex() const { return m_largest; }
    bool IsComplete() const { return m_missing.IsEmpty(); }

protected:
    // Keeps the range of the indexes that arrive.
    template <class Value> void Track(uint16_t* to, const Value* from, uint32_t count);

    uint32_t m_count = 0;
    uint16_t m_smallest = 65535;
    uint16_t m_largest = 0;
    UploadRangeSet m_missing;
};

class VertexBufferResource : public Context3DResource {
public:
    using Context3DResource::Context3DResource;
    ResourceKind Kind() const override { return ResourceKind::kVertexBuffer; }
    bool IsValid() const override { return m_count && m_wordsPerVertex; }

    virtual bool UploadFromBytes(const uint8_t* data, uint32_t stride, uint32_t start, uint32_t count) { return true; }
    virtual bool UploadFromNumbers(const double* values, uint32_t start, uint32_t count) { return true; }

    uint32_t Count() const { return m_count; }
    uint32_t WordsPerVertex() const { return m_wordsPerVertex; }
    bool IsComplete() const { return m_missing.IsEmpty(); }

protected:
    uint32_t m_count = 0;
    uint32_t m_wordsPerVertex = 0;
    UploadRangeSet m_missing;
};

template <class Value> void IndexBufferResource::Track(uint16_t* to, const Value* from, uint32_t count)
{
    if (count == m_count) {
        m_smallest = 65535;
        m_largest = 0;
    }
    for (uint32_t i = 0; i < count; i++) {
        const auto index = uint16_t(from[i]);
        to[i] = index;
        m_smallest = index < m_smallest ? index : m_smallest;
        m_largest = index > m_largest ? index : m_largest;
    }
}

HARMLESS_BASES_END
