#pragma once

#include "scriptapi/PlayerObjects.h"
#include "swf/SoundRecord.h"

// Shares of 1, in place of the player's percentages.
class SoundTransformObject final : public PlayerScriptObject {
public:
    using PlayerScriptObject::PlayerScriptObject;

    static SoundTransformObject* make(MovieToplevel* toplevel, const SoundTransform& transform);

    SoundTransform ToPlayerTransform() const;
    void FromPlayerTransform(const SoundTransform& transform);

    double get_volume() { return m_volume; }
    void set_volume(double value) { m_volume = value; }
    double get_leftToLeft() { return m_leftToLeft; }
    void set_leftToLeft(double value) { m_leftToLeft = value; }
    double get_leftToRight() { return m_leftToRight; }
    void set_leftToRight(double value) { m_leftToRight = value; }
    double get_rightToRight() { return m_rightToRight; }
    void set_rightToRight(double value) { m_rightToRight = value; }
    double get_rightToLeft() { return m_rightToLeft; }
    void set_rightToLeft(double value) { m_rightToLeft = value; }

private:
    double m_volume = 1;
    double m_leftToLeft = 1;
    double m_leftToRight = 0;
    double m_rightToRight = 1;
    double m_rightToLeft = 0;
};
