#include "tools/moviemaker/FilterMaker.h"

static uint32_t Fixed(double value)
{
    return uint32_t(int32_t(value * 65536));
}

void FilterMaker::Add(int id, const Effect& effect, bool hasOffset)
{
    constexpr int kBevel = 3;
    m_count++;
    m_out.U8(id).Color(effect.color, true);
    if (id == kBevel)
        m_out.Color(effect.shade, true);
    m_out.U32(Fixed(effect.blur)).U32(Fixed(effect.blur));
    if (hasOffset)
        m_out.U32(Fixed(effect.angle)).U32(Fixed(effect.distance));
    m_out.U16(int(effect.strength * 256));
    m_out.U8(
        (effect.inner ? 0x80 : 0) | (effect.knockout ? 0x40 : 0) | (effect.hidesObject ? 0 : 0x20) | effect.passes);
}

FilterMaker& FilterMaker::Shadow(const Effect& effect)
{
    Add(0, effect, true);
    return *this;
}

FilterMaker& FilterMaker::Glow(const Effect& effect)
{
    Add(2, effect, false);
    return *this;
}

FilterMaker& FilterMaker::Bevel(const Effect& effect)
{
    Add(3, effect, true);
    return *this;
}

FilterMaker& FilterMaker::Blur(double size, int passes)
{
    m_count++;
    m_out.U8(1).U32(Fixed(size)).U32(Fixed(size)).U8(passes << 3);
    return *this;
}

Bytes FilterMaker::Finish() const
{
    return TagWriter().U8(m_count).Data(m_out.bytes).bytes;
}
