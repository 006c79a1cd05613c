/*
 * Keeps a context's textures, vertices, indexes and programs in objects of the software device. A
 * constructor that can't make its device object leaves the reference empty, so IsValid is false
 * and uploads are refused. Uploads of pixels, vertices and indexes check their range, wait until
 * the resource is unqueued, write straight into device memory, note what is no longer missing and
 * renew the UID. Programs are checked and translated instead, and are valid only once that has
 * worked.
 */
#include "gpu3d/SoftwareResources3D.h"

#include "gpu3d/SoftwareBackedContext3D.h"

#include <algorithm>
#include <cstring>

// ---- textures

static constexpr uint32_t kMaxTextureSize = 2048;
static constexpr uint32_t kMaxCubeSize = 1024;

// Compressed textures are stored as plain ones.
static constexpr PixelFormat kDeviceFormats[kTextureFormatCount]
    = { kNoFormat, kA8R8G8B8, kA32B32G32R32F, kL8, kR32F, kDepth16, kDxt1 };

template <class Base>
SoftwareTextureOf<Base>::SoftwareTextureOf(
    SoftwareBackedContext3D* context, uint32_t width, uint32_t height, int format)
    : Base(context)
{
    constexpr bool kIsCube = std::is_same_v<Base, CubeTextureResource>;
    const uint32_t limit = kIsCube ? kMaxCubeSize : kMaxTextureSize;
    // The format is also an index into kDeviceFormats, so one past the end must stop here.
    if (!width || !height || std::max(width, height) > limit || format <= kNoTextureFormat
        || format >= kTextureFormatCount)
        return;
    // Changed before the texture is made and SetSize is called, so both get kBgra and the device
    // never sees the compressed format.
    if (format == kCompressed)
        format = kBgra;
    DeviceTexture* texture = nullptr;
    if constexpr (kIsCube)
        context->Device().CreateCubeTexture(int(width), 0, kDeviceFormats[format], texture);
    else
        context->Device().CreateTexture(int(width), int(height), 0, kDeviceFormats[format], texture);
    m_texture.Adopt(texture);
    if (texture)
        Base::SetSize(width, height, format);
}

template <class Base> void SoftwareTextureOf<Base>::Detach()
{
    m_texture.Adopt(nullptr);
    Base::Detach();
}

template <class Base>
bool SoftwareTextureOf<Base>::UploadLevel(int face, int level, const uint8_t* pixels, int rowBytes, int format,
    uint32_t width, uint32_t height, bool isReversed)
{
    if (!Base::Context() || !IsValid() || format != Base::m_format || unsigned(face) >= unsigned(Base::Faces())
        || unsigned(level) >= unsigned(m_texture->Levels()))
        return false;
    Base::WaitUntilUnqueued();
    if (Base::m_wasTarget) {
        // Else what was drawn would come over this later.
        Base::Context()->Finish();
        // Finish comes first because this needs an idle worker. The cast holds, as the constructor
        // takes no other kind of context.
        static_cast<SoftwareBackedContext3D*>(Base::Context())->LeaveTextureTarget();
    }
    SoftSurface& surface = m_texture->Level(face, level);
    const SurfaceBuffer& buffer = surface.Internal();
    // The old content may be dropped, as each pixel of the level is written below, with zeros
    // where the source is too small.
    uint8_t* to = surface.LockInternal(0, 0, 0, SurfaceLock::kDiscard);
    if (!to)
        return false;
    const auto pixelSize = size_t(buffer.bytesPerPixel);
    const size_t copied = std::min(size_t(width), size_t(buffer.width)) * pixelSize;
    const int rows = int(std::min(height, uint32_t(buffer.height)));
    if (isReversed) {
        // Starts at the last row given and steps back: with 4 rows of 16 bytes, at byte 48 and
        // then by -16.
        pixels += ptrdiff_t(height - 1) * rowBytes;
        rowBytes = -rowBytes;
    }
    for (int y = 0; y < buffer.height; y++, to += buffer.rowBytes) {
        // A source 3 pixels wide for a level of 4, at 4 bytes each, gives 12 bytes copied and 4
        // cleared. Rows below the source are cleared whole.
        const size_t size = y < rows ? copied : 0;
        if (size)
            memcpy(to, pixels + ptrdiff_t(y) * rowBytes, size);
        memset(to + size, 0, size_t(buffer.width) * pixelSize - size);
    }
    surface.UnlockInternal();
    // Makes the device's PrepareTextures hand the levels to the renderer again at the next draw.
    m_texture->MarkChanged();
    Base::m_missingLevels[face] &= ~(1u << level);
    Base::RenewUID();
    return true;
}

template class SoftwareTextureOf<TextureResource>;
template class SoftwareTextureOf<CubeTextureResource>;

// The kind decides the cast, so this fits only textures made by a software context. The pointer
// carries no reference and is null after Detach.
DeviceTexture* DeviceTextureOf(const TextureBase3D& texture)
{
    return texture.Kind() == ResourceKind::kCubeTexture ? static_cast<const SoftwareCubeTexture3D&>(texture).Texture()
                                                        : static_cast<const SoftwareTexture3D&>(texture).Texture();
}

// The mean of up to four pixels of 32 bits.
void GenerateMips(DeviceTexture& texture, int face)
{
    // Goes from large to small, as each level reads the one just made. Pixels must have four
    // bytes, and MarkChanged is left to the caller.
    for (int level = 1; level < texture.Levels(); level++) {
        SoftSurface& larger = texture.Level(face, level - 1);
        SoftSurface& smaller = texture.Level(face, level);
        const SurfaceBuffer& from = larger.Internal();
        const SurfaceBuffer& to = smaller.Internal();
        const uint8_t* const source = larger.LockInternal(0, 0, 0, SurfaceLock::kRead);
        uint8_t* const target = smaller.LockInternal(0, 0, 0, SurfaceLock::kDiscard);
        for (int y = 0; y < to.height; y++) {
            // The minimum matters once an edge is a single pixel: the second row or column is then
            // the first again. With an odd edge the last one is left out: 5 pixels become 2, made
            // from 0 to 3.
            const uint8_t* const rows[] = { source + std::min(2 * y, from.height - 1) * from.rowBytes,
                source + std::min(2 * y + 1, from.height - 1) * from.rowBytes };
            for (int x = 0; x < to.width; x++) {
                const int columns[] = { std::min(2 * x, from.width - 1) * 4, std::min(2 * x + 1, from.width - 1) * 4 };
                for (int c = 0; c < 4; c++) {
                    const int sum = rows[0][columns[0] + c] + rows[0][columns[1] + c] + rows[1][columns[0] + c]
                        + rows[1][columns[1] + c];
                    // Adding 2 rounds to the nearest: 10, 10, 11 and 11 add up to 42, and 44 / 4
                    // is 11.
                    target[y * to.rowBytes + x * 4 + c] = uint8_t((sum + 2) / 4);
                }
            }
        }
        larger.UnlockInternal();
        smaller.UnlockInternal();
    }
}

// ---- vertices

SoftwareVertexBuffer3D::SoftwareVertexBuffer3D(
    SoftwareBackedContext3D* context, uint32_t count, uint32_t wordsPerVertex)
    : VertexBufferResource(context)
{
    // In 32 bits, 65536 vertices of 16384 words would come to 2^32 bytes and wrap to 0.
    const uint64_t size = uint64_t(count) * wordsPerVertex * 4;
    DeviceBuffer* buffer = nullptr;
    if (!size || size > UINT32_MAX || context->Device().CreateVertexBuffer(uint32_t(size), buffer) != DeviceResult::kOk)
        return;
    m_buffer.Adopt(buffer);
    m_count = count;
    m_wordsPerVertex = wordsPerVertex;
    m_missing.Reset(count);
}

void SoftwareVertexBuffer3D::Detach()
{
    m_buffer.Adopt(nullptr);
    VertexBufferResource::Detach();
}

// Takes the range off the missing ones before anything is written, so the caller must fill all of
// it. An empty range is refused, unlike for indexes.
float* SoftwareVertexBuffer3D::BeginUpload(uint32_t start, uint32_t count)
{
    if (!Context() || !m_buffer || !count || uint64_t(start) + count > m_count)
        return nullptr;
    WaitUntilUnqueued();
    m_missing.Remove(start, count);
    RenewUID();
    return reinterpret_cast<float*>(m_buffer->Data()) + size_t(start) * m_wordsPerVertex;
}

bool SoftwareVertexBuffer3D::UploadFromBytes(const uint8_t* data, uint32_t stride, uint32_t start, uint32_t count)
{
    const size_t size = size_t(m_wordsPerVertex) * 4;
    if (!data || stride < size)
        return false;
    auto* to = reinterpret_cast<uint8_t*>(BeginUpload(start, count));
    if (!to)
        return false;
    // Other strides skip what lies between: with 20 bytes for vertices of 12, bytes 0 to 11 and 20
    // to 31 are taken.
    if (stride == size) {
        memcpy(to, data, size * count);
    } else {
        for (uint32_t i = 0; i < count; i++)
            memcpy(to + size * i, data + size_t(stride) * i, size);
    }
    return true;
}

bool SoftwareVertexBuffer3D::UploadFromNumbers(const double* values, uint32_t start, uint32_t count)
{
    float* const to = values ? BeginUpload(start, count) : nullptr;
    if (!to)
        return false;
    std::transform(values, values + size_t(count) * m_wordsPerVertex, to, [](double value) { return float(value); });
    return true;
}

// ---- indexes

SoftwareIndexBuffer3D::SoftwareIndexBuffer3D(SoftwareBackedContext3D* context, uint32_t count)
    : IndexBufferResource(context)
{
    DeviceBuffer* buffer = nullptr;
    if (!count || count > UINT32_MAX / 2 || context->Device().CreateIndexBuffer(count * 2, buffer) != DeviceResult::kOk)
        return;
    m_buffer.Adopt(buffer);
    m_count = count;
    m_missing.Reset(count);
}

void SoftwareIndexBuffer3D::Detach()
{
    m_buffer.Adopt(nullptr);
    IndexBufferResource::Detach();
}

uint16_t* SoftwareIndexBuffer3D::BeginUpload(uint32_t start, uint32_t count)
{
    // A count of 0 passes, so an empty upload succeeds, even at the very end of the buffer. The
    // sum has 64 bits, as start + count could wrap.
    if (!Context() || !m_buffer || uint64_t(start) + count > m_count)
        return nullptr;
    WaitUntilUnqueued();
    m_missing.Remove(start, count);
    RenewUID();
    return reinterpret_cast<uint16_t*>(m_buffer->Data()) + start;
}

// The bytes of scripts lie anywhere.
struct [[gnu::packed]] UnalignedIndex {
    // Packed means an alignment of 1, so an odd address may be read, while the size stays 2 and a
    // pointer still steps from index to index.
    uint16_t value;
    operator uint16_t() const { return value; }
};

bool SoftwareIndexBuffer3D::UploadFromBytes(const uint8_t* data, uint32_t start, uint32_t count)
{
    uint16_t* const to = data ? BeginUpload(start, count) : nullptr;
    if (to)
        Track(to, reinterpret_cast<const UnalignedIndex*>(data), count);
    return to;
}

bool SoftwareIndexBuffer3D::UploadFromNumbers(const uint32_t* values, uint32_t start, uint32_t count)
{
    uint16_t* const to = values ? BeginUpload(start, count) : nullptr;
    if (to)
        Track(to, values, count);
    return to;
}

// ---- programs

SoftwareProgram3D::SoftwareProgram3D(SoftwareBackedContext3D* context)
    : ProgramResource(context)
{
}

void SoftwareProgram3D::Detach()
{
    m_shaders.reset();
    ProgramResource::Detach();
}

bool SoftwareProgram3D::Upload(
    std::span<const uint8_t> vertex, std::span<const uint8_t> fragment, ProgramErrorReport& report)
{

    if (!Context())
        return false;
    WaitUntilUnqueued();
    // Dropped before the check, so after a failed upload no old program stays usable.
    m_shaders.reset();
    if (!ValidateAndLinkPrograms(fragment, vertex, m_fragment, m_vertex, report))
        return false;
    GpuProgramBuilder builder(&static_cast<SoftwareBackedContext3D*>(Context())->Device());
    // What scripts may bind follows their own programs, not what became of them.
    ProgramInfo translatedVertex = m_vertex;
    ProgramInfo translatedFragment = m_fragment;
    // Shaders are made only if both programs were translated; otherwise m_shaders stays empty and
    // the last line reports the failure.
    if (builder.TranslateProgram(vertex, translatedVertex) && builder.TranslateProgram(fragment, translatedFragment))
        m_shaders = builder.CreateShaders();
    RenewUID();
    return m_shaders || report.Fail(ScriptError::ProgramNotTranslated);
}
