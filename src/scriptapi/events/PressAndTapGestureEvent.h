#pragma once

#include "scriptapi/events/GestureEvent.h"

class PressAndTapGestureEventObject : public GestureEventObject {
public:
    using GestureEventObject::GestureEventObject;

    double get_tapLocalX() { return m_tapLocalX; }
    void set_tapLocalX(double value) { m_tapLocalX = value; }
    double get_tapLocalY() { return m_tapLocalY; }
    void set_tapLocalY(double value) { m_tapLocalY = value; }
    double getTapStageX() { return toStage(m_tapLocalX, m_tapLocalY, false); }
    double getTapStageY() { return toStage(m_tapLocalX, m_tapLocalY, true); }

private:
    double m_tapLocalX = 0;
    double m_tapLocalY = 0;
};
