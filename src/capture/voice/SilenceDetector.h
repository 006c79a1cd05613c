#pragma once

#include <cstdint>

// The user speaks from the first loud packet until it has been quiet for a while.
class SilenceDetector {
public:
    bool IsSilent() const { return m_isSilent; }

    // True when that changes.
    bool Note(bool isLoud, uint32_t nowMs, uint32_t timeoutMs)
    {
        const bool wasSilent = m_isSilent;
        if (isLoud) {
            m_isSilent = m_isQuiet = false;
        } else if (!m_isSilent) {
            if (!m_isQuiet)
                m_quietSince = nowMs;
            else if (nowMs - m_quietSince >= timeoutMs)
                m_isSilent = true;
            m_isQuiet = true;
        }
        return m_isSilent != wasSilent;
    }

private:
    bool m_isSilent = true;
    bool m_isQuiet = false;
    uint32_t m_quietSince = 0;
};
