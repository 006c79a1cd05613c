#include "gpu3d/Context3DResources.h"

#include "gpu3d/Context3D.h"

#include <algorithm>
#include <bit>

Context3DResource::Context3DResource(Context3D* context)
    : m_uid(context->NextResourceUID())
    , m_context(context)
{
    context->RegisterResource(this);
}

Context3DResource::~Context3DResource() = default;

void Context3DResource::Detach()
{
    if (!m_context)
        return;
    if (m_hasBudget)
        m_context->Limits().Release(Kind(), m_budget);
    m_context->UnregisterResource(this);
    m_context = nullptr;
}

void Context3DResource::AddReference()
{
    m_references++;
}

void Context3DResource::Release()
{
    if (--m_references)
        return;
    Detach(); // while it is still what it is
    delete this;
}

void Context3DResource::RenewUID()
{
    m_uid = m_context ? m_context->NextResourceUID() : 0;
}

void Context3DResource::WaitUntilUnqueued()
{
    if (m_context)
        m_context->FinishIfQueued(*this);
}

// ---- textures

int CountMipLevels(uint32_t width, uint32_t height)
{
    return int(std::bit_width(width | height));
}

uint32_t TextureMemorySize(uint32_t width, uint32_t height, int format)
{
    static constexpr uint32_t kBytes[] = { 0, 4, 16, 1, 4, 4 };

    if (format == kCompressed)
        return std::max(width * height / 2, 8u);
    const uint32_t level = unsigned(format) < std::size(kBytes) ? kBytes[format] * width * height : 0;
    return level + level / 2;
}

void TextureBase3D::SetSize(uint32_t width, uint32_t height, int format)
{
    m_width = width;
    m_height = height;
    m_format = format;
    std::fill_n(m_missingLevels, Faces(), (1u << CountMipLevels(width, height)) - 1);
}

bool TextureBase3D::IsReadyForSampling(bool levelZeroOnly) const
{
    return std::none_of(m_missingLevels, m_missingLevels + Faces(),
        [=](uint32_t missing) { return levelZeroOnly ? missing & 1 : missing != 0; });
}

// ---- programs

bool ProgramResource::UploadChecked(
    std::span<const uint8_t> vertex, std::span<const uint8_t> fragment, Context3DErrorHooks* script)
{
    ProgramErrorReport report;
    if (Upload(vertex, fragment, report))
        return true;
    report.Raise(script);
    return false;
}
