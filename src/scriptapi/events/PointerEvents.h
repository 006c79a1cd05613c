#pragma once

#include "scriptapi/events/Event.h"

class InteractiveObject;

// Events that happen at a place of their target, in its own pixels.
class PointerEventObject : public PlayerEventObject {
public:
    using PlayerEventObject::PlayerEventObject;

    double get_localX() { return m_localX; }
    void set_localX(double value) { m_localX = value; }
    double get_localY() { return m_localY; }
    void set_localY(double value) { m_localY = value; }
    double getStageX() { return toStage(m_localX, m_localY, false); }
    double getStageY() { return toStage(m_localX, m_localY, true); }
    void updateAfterEvent();

protected:
    double toStage(double x, double y, bool wantsY); // 0 for other targets than interactive objects

private:
    double m_localX = 0;
    double m_localY = 0;
};
