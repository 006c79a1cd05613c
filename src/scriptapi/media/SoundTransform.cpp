#include "scriptapi/media/SoundTransform.h"

#include <algorithm>
#include <cmath>

SoundTransformObject* SoundTransformObject::make(MovieToplevel* toplevel, const SoundTransform& transform)
{
    auto* const object = static_cast<SoundTransformObject*>(Construct(toplevel->playerClass<"SoundTransform">()));
    object->FromPlayerTransform(transform);
    return object;
}

static int32_t ToPercent(double share)
{
    return std::isnan(share) ? 0 : int32_t(std::clamp(share * 100, double(INT32_MIN), double(INT32_MAX)));
}

SoundTransform SoundTransformObject::ToPlayerTransform() const
{
    return { ToPercent(m_volume), ToPercent(m_leftToLeft), ToPercent(m_rightToLeft), ToPercent(m_leftToRight),
        ToPercent(m_rightToRight) };
}

void SoundTransformObject::FromPlayerTransform(const SoundTransform& transform)
{
    m_volume = transform.volume / 100.0;
    m_leftToLeft = transform.leftToLeft / 100.0;
    m_rightToLeft = transform.rightToLeft / 100.0;
    m_leftToRight = transform.leftToRight / 100.0;
    m_rightToRight = transform.rightToRight / 100.0;
}
