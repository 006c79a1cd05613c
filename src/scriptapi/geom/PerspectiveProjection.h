#pragma once

#include "display/PerspectiveProjection.h"
#include "memory/TracedPointer.h"
#include "scriptapi/PlayerObjects.h"

class PointObject;
class SObject;

// How a display object, or nobody yet, looks at what is in space below it.
class PerspectiveProjectionObject final : public PlayerScriptObject {
public:
    using PlayerScriptObject::PlayerScriptObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    void attachToNode(SObject* node);
    PerspectiveProjectionData& currentRecord(); // the node's, while it has one

    // --- Natives

    void ctor() { update(); }
    double get_fieldOfView();
    void set_fieldOfView(double degrees);
    VMObject* get_projectionCenter();
    void set_projectionCenter(PointObject* point);
    double get_focalLength();
    void set_focalLength(double length);
    VMObject* toMatrix3D();

private:
    void checkOwner(); // before a change
    void update();     // after it

    TracedPointer<SObject> m_node;
    PerspectiveProjectionData m_own;
};
